#include <gtest/gtest.h>

#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/own_variables.h"
#include "tests/support/scripts.h"
#include "tests/support/temporary_program.h"

TEST(install_fusion, StartsOneInstallerOnly) {
  const TemporaryFolder machine;
  // Installs for as long as the test lasts.
  write_program(machine.path() / "winget.exe", "#!/bin/sh\nwhile [ -e \"$0\" ]; do sleep 0.1; done\n");
  // The variables are set before the program exists, so it meets the prepared folder from its
  // first look.
  OwnVariables variables;
  variables.set("LOCALAPPDATA", path_text(machine.path()));
  variables.set("PATH", search_path_with(machine.path()));
  const TemporaryProgram program;
  const Json first = program.run("fusion_install_fusion");
  // Without this wait the second call could come before the installer's process is there to be
  // found.
  EXPECT_TRUE(eventually([&] { return program.program()->host->any_runs({"winget.exe"}); }));
  const Json second = program.run("fusion_install_fusion");
  EXPECT_TRUE(first["installing"].is_true() && first["mutated"].is_true()) << first;
  EXPECT_TRUE(second["installing"].is_true() && second["mutated"].is_false()) << second;
}
