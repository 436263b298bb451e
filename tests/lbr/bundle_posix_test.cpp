/*
 * Checks that a folder scan ends and finds each model a single time when symbolic links inside the
 * folder lead back into it.
 */
#include <gtest/gtest.h>

#include "lbr/bundle.h"
#include "tests/support/temporary_folder.h"

TEST(lbr_scan_bundle_dir, FindsEachModelOnceInABundleThatLinksToItself) {
  const TemporaryFolder bundle;
  const std::vector<std::string> models = {bundle.write("QFN.stp", "x"), bundle.write("models/SOIC8.STEP", "x")};
  // This link closes a cycle; the next one gives models/ a second name that sorts before it, yet
  // the expected paths are the real ones.
  std::filesystem::create_directory_symlink(bundle.path(), bundle.path() / "models/up");
  std::filesystem::create_directory_symlink(bundle.path() / "models", bundle.path() / "a-link");
  EXPECT_EQ(lbr::lbr_scan_bundle_dir(bundle.path()).step_models, models);
}
