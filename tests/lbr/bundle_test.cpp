/*
 * Runs the bundle scan on a small folder tree that the fixture writes anew for each test, and the
 * file-stem function on plain strings.
 */
#include "lbr/bundle.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

using namespace lbr;

namespace {

using Paths = std::vector<std::string>;

class Bundle : public testing::Test {
 protected:
  Bundle() {
    for (const char* name : {"Lib.lbr", "A.LBR", "x.lbr.bak", "QFN.stp", "0/old/Lib.lbr", "models/SOIC8.STEP",
                             "__MACOSX/._A.LBR", "__MACOSX/._QFN.stp"})
      temporary_.write(name, "x");
  }

  std::string path(const char* name) const { return path_text(folder_ / name); }

  const TemporaryFolder temporary_;
  // Built from temporary_, so it has to be declared after it.
  const std::filesystem::path folder_ = temporary_.path();
};

TEST_F(Bundle, HoldsLibrariesAndModels) {
  const LbrBundleScan scan = lbr_scan_bundle_dir(folder_.string());
  // Files at the top come before nested ones: by plain text order 0/old/Lib.lbr would precede
  // A.LBR. Endings match in either letter case, while x.lbr.bak and the __MACOSX entries are left
  // out.
  EXPECT_EQ(scan.libraries, (Paths{path("A.LBR"), path("Lib.lbr"), path("0/old/Lib.lbr")}));
  EXPECT_EQ(scan.primary_library, path("A.LBR"));
  EXPECT_EQ(scan.step_models, (Paths{path("QFN.stp"), path("models/SOIC8.STEP")}));
}

TEST_F(Bundle, MayBeMissing) {
  const LbrBundleScan scan = lbr_scan_bundle_dir(path("nowhere"));
  EXPECT_TRUE(scan.libraries.empty() && scan.step_models.empty() && !scan.primary_library);
}

TEST(lbr_file_stem, DropsFolderAndExtension) {
  // Both slashes separate folders on every platform, only the last ending goes (a.b.step gives
  // a.b), and a name that is nothing but an ending stays whole.
  const std::pair<const char*, const char*> cases[] = {{"C:\\bundle\\models\\SOIC8.step", "SOIC8"},
                                                       {"models/QFN-16.stp", "QFN-16"},
                                                       {"a.b.step", "a.b"},
                                                       {".step", ".step"},
                                                       {"noext", "noext"},
                                                       {"dir.old\\file", "file"}};
  for (const auto& [path, stem] : cases) EXPECT_EQ(lbr_file_stem(path), stem);
}

}  // namespace
