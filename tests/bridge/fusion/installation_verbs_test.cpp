#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

TEST(install_fusion, StartsOneInstallerOnly) {
  const TemporaryFolder machine;
  // Installs for as long as the test lasts.
  const fs::path installer = machine.write("winget.exe", "#!/bin/sh\nwhile [ -e \"$0\" ]; do sleep 0.1; done\n");
  fs::permissions(installer, fs::perms::owner_all);
  ::setenv("LOCALAPPDATA", machine.path().c_str(), 1);
  ::setenv("PATH", (machine.path().string() + ":" + std::getenv("PATH")).c_str(), 1);
  const TemporaryProgram program;
  const Json first = program.run("fusion_install_fusion");
  const Json second = program.run("fusion_install_fusion");
  EXPECT_TRUE(first["installing"].is_true() && first["mutated"].is_true()) << first;
  EXPECT_TRUE(second["installing"].is_true() && second["mutated"].is_false()) << second;
}
