// Links, modes and pipes.

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/system/files.h"
#include "core/system/paths.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

// Writing through a link must change the file behind it. A plain rename onto the link's path would
// replace the link by a file and lose the mode 0640.
TEST(write_file, KeepsModeAndLink) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("real/library.lbr", "old");
  ::chmod(file.c_str(), 0640);
  const fs::path link = folder.path() / "link.lbr";
  fs::create_symlink(file, link);
  EXPECT_EQ(write_file(link, "new"), "");
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(read_file(file).text, "new");
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path() / "real"), {}), 1) << "a temporary file stayed behind";
}

TEST(write_file, MakesTheFileThatALinkNames) {
  const TemporaryFolder folder;
  const fs::path link = folder.path() / "link.lbr";
  // The target is relative to the link's folder, and its own folder `new` doesn't exist yet. The
  // write makes both folder and file.
  fs::create_symlink("new/library.lbr", link);
  EXPECT_EQ(write_file(link, "new"), "");
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(read_file(folder.path() / "new" / "library.lbr").text, "new");
}

TEST(read_file, RefusesWhatHasNoEnd) {
  const TemporaryFolder folder;
  const fs::path pipe = folder.path() / "pipe.lbr";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  // Opening a pipe without a writer would block for good, and `/dev/zero` would fill the memory,
  // so both are refused instead of read.
  for (const fs::path& path : {pipe, fs::path("/dev/zero")})
    EXPECT_EQ(read_file(path).status, ReadStatus::unreadable) << path;
}

// The old backup has a laxer mode than the file. Its replacement must take the file's 0600, or the
// private text would be readable through the backup.
TEST(write_file_and_backup, KeepsTheBackupOfAPrivateFilePrivate) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("my.lbr", "old"), backup = folder.write("my.lbr.bak", "readable by all");
  fs::permissions(file, fs::perms(0600));
  EXPECT_EQ(write_file_and_backup(file, "new", backup, "old"), "");
  EXPECT_EQ(read_file(backup).text, "old");
  EXPECT_EQ(fs::status(backup).permissions(), fs::perms(0600));
}

TEST(append_line, GivesUpAtALinkThatLeadsNowhere) {
  const TemporaryFolder folder;
  const fs::path link = folder.path() / "actions.jsonl";
  // Nothing makes the missing folder `gone` behind the link, unlike `write_file`, which makes the
  // folder its link names.
  fs::create_symlink("gone/actions.jsonl", link);
  EXPECT_EQ(append_line(link, "line"), "No such file or directory");
}

TEST(remove_tree, RemovesALinkButNothingBehindIt) {
  const TemporaryFolder folder;
  const fs::path kept = folder.write("users/board.brd", "work");
  folder.write("tree/file", "");
  for (const char* link : {"tree/link", "link"}) fs::create_directory_symlink(kept.parent_path(), folder.path() / link);
  // The slash after `link` makes the system look at the folder behind it, yet only the link may
  // go. A false result means no error. Afterwards `users` alone is left.
  for (const char* tree : {"tree", "link/"}) EXPECT_FALSE(remove_tree(folder.path() / tree)) << tree;
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
  EXPECT_EQ(read_file(kept).text, "work");
}
