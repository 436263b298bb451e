/*
 * Checks removal, change times and the resolving of paths in a temporary folder. The removing
 * functions return an error code, so a true value means that something is left undone.
 */
#include "core/system/paths.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

// `remove_entry` takes a single entry and fails on a folder with content, while `remove_tree`
// clears the content first, write-protected or not.
TEST(remove_tree, TakesWriteProtectedFilesToo) {
  const TemporaryFolder folder;
  fs::permissions(folder.write("tree/deep/er/file", "x"), fs::perms::owner_read);
  const fs::path tree = folder.path() / "tree";
  EXPECT_TRUE(remove_entry(tree)) << "it isn't empty";
  EXPECT_FALSE(remove_tree(tree));
  EXPECT_EQ(entry_kind(tree), EntryKind::missing);
  EXPECT_FALSE(remove_tree(tree)) << "that nothing is there is no failure";
}

TEST(changed_at, IsFinerThanSeconds) {
  const TemporaryFolder folder;
  const auto slack = std::chrono::milliseconds(50);  // file systems read a coarser clock
  for (int i = 0; i < 3; ++i) {
    const fs::file_time_type before = fs::file_time_type::clock::now();
    const std::optional<fs::file_time_type> changed = changed_at(folder.write("file", "x"));
    ASSERT_TRUE(changed);
    // The slack lets a coarse file clock lag a little, but a time cut to whole seconds would
    // usually fall outside it.
    EXPECT_TRUE(*changed >= before - slack && *changed <= fs::file_time_type::clock::now() + slack);
  }
  EXPECT_FALSE(changed_at(folder.path() / "missing"));
}

TEST(real_path, IsOneForAllWaysToAFileThatMayNotExistYet) {
  const TemporaryFolder folder;
  folder.write("a/file", "");
  for (const char* name : {"file", "new/file"})
    EXPECT_EQ(path_text(real_path(folder.path() / "a/../a/." / name)),
              path_text(real_path(folder.path())) + "/a/" + name);
}
