// Letter case, files that others hold, network paths, devices and access lists.

#include <gtest/gtest.h>

#include <thread>

#include "core/base/json.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "core/system/win32.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

/// As most programs read a file: nobody may replace or remove it meanwhile.
Handle hold(const fs::path& file) {
  // Sharing for reading alone is what blocks the others: while this handle is open, Windows
  // refuses to open the file for writing or deleting.
  return Handle(CreateFileW(file.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
}

// The order of the names is up to the file system, so compare the result as a whole only where a
// single name is expected.
std::vector<std::string> names_in(const fs::path& folder) {
  std::vector<std::string> names;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder))
    names.push_back(path_text(entry.path().filename()));
  return names;
}

}  // namespace

// Windows takes the three spellings for one file, so the updates must exclude each other across
// them. Each thread puts its spelling before its numbers, which makes 3 * 15 = 45 different keys.
// The file must also keep the name it was made with, whichever spelling wrote last.
TEST(update_json_file, LosesNoChangeUnderAnotherSpellingAndKeepsTheFilesOwn) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("Teile/Zwölf.json", "{}");
  std::vector<std::jthread> threads;
  for (const char* spelling : {"Teile/Zwölf.json", "TEILE/ZWÖLF.JSON", "teile\\zwölf.json"})
    threads.emplace_back([&, spelling] {
      for (int i = 0; i < 15; ++i) {
        const auto add = [&](Json& all) { all.set(spelling + std::to_string(i), true); };
        EXPECT_EQ(update_json_file(folder.path() / spelling, add), "");
      }
    });
  // Waits for the threads to end before the file is read.
  threads.clear();
  EXPECT_EQ(read_json_file(file)->size(), 45u);
  EXPECT_EQ(names_in(file.parent_path()), std::vector<std::string>{"Zwölf.json"});
}

// The holder still lets others read, so the old text can be checked while the handle is open. The
// single name left in the folder shows that the failed write has removed its temporary file.
TEST(write_file, SaysThatAnotherProgramHoldsTheFileAndLosesNothing) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("my.lbr", "old");
  const Handle held = hold(file);
  EXPECT_TRUE(contains(write_file(file, "new"), "another program holds it open"));
  EXPECT_EQ(remove_tree(file), std::errc::device_or_resource_busy);
  EXPECT_EQ(read_file(file).text, "old");
  EXPECT_EQ(names_in(folder.path()), std::vector<std::string>{"my.lbr"});
}

TEST(write_file, WaitsForAProgramThatLooksIntoTheFile) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("my.lbr", "old");
  // The file is opened while the thread's arguments are built, so it is held before the write
  // begins. A second name in the folder shows that the write has got as far as its temporary file.
  // The handle stays open for 100 ms more, so the write succeeds only if it tries again. A stop
  // request ends the wait if no second file ever appears.
  const std::jthread scanner([&, held = hold(file)](std::stop_token stop) mutable {
    while (names_in(folder.path()).size() == 1 && !stop.stop_requested()) Sleep(1);
    Sleep(100);
    held = Handle();
  });
  EXPECT_EQ(write_file(file, "new"), "");
  EXPECT_EQ(read_file(file).text, "new");
}

TEST(remove_tree, EndsThoughAFileInItIsOpen) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("tree/file", "");
  {
    // Closed at the end of this block, before the check. Windows may keep the name of a deleted
    // file until its last handle is closed.
    const Handle open = open_existing(file, GENERIC_READ);
    remove_tree(file.parent_path());  // whether the folder goes at once depends on the file system
  }
  EXPECT_EQ(entry_kind(file), EntryKind::missing);
}

TEST(real_path, KeepsANetworkPathOffTheLocalDrive) {
  for (const char* path : {"//127.0.0.1/zurn-no-share/a/my.lbr", R"(\\127.0.0.1\zurn-no-share\a\my.lbr)"}) {
    EXPECT_TRUE(is_absolute_path(path));
    EXPECT_EQ(path_text(real_path(path)), "//127.0.0.1/zurn-no-share/a/my.lbr");
    EXPECT_NE(write_file(path, "x"), "");
    EXPECT_FALSE(fs::exists("/127.0.0.1"));
  }
}

// `NUL` has long named the null device in any folder. Writing to it would seem to succeed and keep
// nothing.
TEST(files, AreNoDevices) {
  const TemporaryFolder folder;
  const fs::path device = folder.path() / "NUL";
  EXPECT_EQ(write_file(device, "x"), "it is a device or a pipe");
  EXPECT_EQ(read_file(device).status, ReadStatus::unreadable);
}

TEST(write_file, TakesAPathThatItsTemporaryFileMakesTooLong) {
  const TemporaryFolder folder;
  // Folder, separator and name make MAX_PATH - 2 = 258 characters, just within the 259 that fit
  // beside the closing zero. With a folder of 60 the name has 197. Any temporary file with a
  // longer name beside it goes beyond the limit.
  const fs::path file = folder.path() / std::string(MAX_PATH - 3 - folder.path().native().size(), 'x');
  EXPECT_EQ(write_file(file, "long"), "");
  EXPECT_EQ(read_file(file).text, "long");
}

TEST(write_private_file, LetsNotEverybodyReadItOrItsBackup) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("tokens.json", "{}"), backup = folder.path() / "backup";
  ASSERT_EQ(write_private_file(file, "secret"), "");
  // The second write replaces the file and makes a backup, and both have to keep the narrow access
  // of the first.
  ASSERT_EQ(write_file_and_backup(file, "next", backup, "secret"), "");
  for (const fs::path& path : {file, backup}) {
    AccessList list = AccessList::of(path);
    BOOL present = FALSE, defaulted = FALSE;
    ACL* entries = nullptr;
    // `entries` points into the descriptor that `list` holds, so `list` has to outlive the loop.
    ASSERT_TRUE(GetSecurityDescriptorDacl(list.attributes().lpSecurityDescriptor, &present, &entries, &defaulted));
    ASSERT_TRUE(present && entries) << "without a list everybody may read";
    void* entry = nullptr;
    // `GetAce` fails once `i` is past the last entry, which ends the loop. The SID begins at
    // `SidStart` inside the entry, so its address serves as the SID's.
    for (DWORD i = 0; GetAce(entries, i, &entry); ++i)
      for (const WELL_KNOWN_SID_TYPE others : {WinWorldSid, WinBuiltinUsersSid, WinAuthenticatedUserSid})
        EXPECT_FALSE(IsWellKnownSid(&static_cast<ACCESS_ALLOWED_ACE*>(entry)->SidStart, others)) << path;
  }
}
