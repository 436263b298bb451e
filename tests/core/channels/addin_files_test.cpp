// The copies of the add-in that Fusion loads.

#include "core/channels/addin_files.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/own_folders.h"

/// Python prefers them to the files, so a damaged one would keep the add-in from starting for good.
TEST(sync_addin, RemovesWhatPythonHasCompiled) {
  const OwnFolders folders;
  const std::shared_ptr<OsHost> host = os_host_new();
  EXPECT_EQ(sync_addin(*host).problems, std::vector<std::string>());
  const std::filesystem::path cache = host->addin_dirs().front() / "ZurnBridge" / "zurn_bridge" / "__pycache__";
  EXPECT_EQ(write_file(cache / "server.cpython-312.pyc", "damaged"), "");
  EXPECT_TRUE(sync_addin(*host).updated.empty()) << "the files are the same";
  EXPECT_FALSE(std::filesystem::exists(cache));
}
