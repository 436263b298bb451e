/*
 * Checks how files are written, replaced, backed up, appended to and read. The writing functions
 * return an empty text on success and the problem otherwise. Several tests look past the file
 * itself at its neighbours in the folder, because temporary files, backups and damaged copies
 * appear there. Others run threads against one file to show that readers see whole texts and that
 * parallel updates add up.
 */
#include "core/system/files.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/base/json.h"
#include "core/system/new_files.h"
#include "core/system/process.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

TEST(write_file, WritesNamesAndBytesAsTheyAre) {
  const TemporaryFolder folder;
  // The length is given because the text holds a zero byte. Line ends and the byte 0x1a are what a
  // file opened in text mode on Windows would alter or stop at.
  const std::string bytes("a\r\n\x1a\n\0b", 7);
  const fs::path file = folder.path() / std::string("Jürgen 李/Körper µ😀.step");
  EXPECT_EQ(write_file(file, bytes), "");
  EXPECT_EQ(read_file(folder.path() / u8"Jürgen 李" / u8"Körper µ😀.step").text, bytes);
  EXPECT_EQ(path_text(fs::directory_iterator(file.parent_path())->path().filename()), "Körper µ😀.step");
}

TEST(write_file, SucceedsBesideReadersWhoSeeTheOldTextOrTheNew) {
  const TemporaryFolder folder;
  // The texts differ in letter and length, so a half-written or mixed file equals neither.
  const std::string texts[] = {std::string(200'000, 'a'), std::string(300'000, 'b')};
  const fs::path file = folder.write("my.lbr", texts[0]);
  // Declared after the texts and the file, so it is destroyed before them. Destroying a `jthread`
  // asks it to stop and waits for it, which ends the loops below.
  std::vector<std::jthread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        const FileText read = read_file(file);
        ASSERT_TRUE(read.text == texts[0] || read.text == texts[1]) << read_problem(read);
      }
    });
  for (int i = 0; i < 40; ++i) EXPECT_EQ(write_file_copy(file, texts[i % 2]), "");
}

// A leftover goes only if its name is exactly the target's, `.tmp-`, the id of a process that no
// longer runs, and a second number. Files of running processes may still be in use, and names of
// any other form may belong to somebody else.
TEST(write_file, ClearsAwayWhatEndedProcessesLeft) {
  const TemporaryFolder folder;
  const std::string ended = "2000000000", running = std::to_string(process_id());
  const std::pair<std::string, bool> cases[] = {
      {"my.lbr.tmp-" + ended + "-7", false},
      {"my.lbr.tmp-" + running + "-999999", true},
      {"my.lbr.tmp-" + ended, true},
      {"my.lbr.tmp-" + ended + "-7.mine", true},
      {"my.lbr.tmp-old-1", true},
      {"other.lbr.tmp-" + ended + "-7", true},
  };
  for (const auto& [name, stays] : cases) folder.write(name, "half");
  EXPECT_EQ(write_file(folder.path() / "my.lbr", "new"), "");
  for (const auto& [name, stays] : cases) EXPECT_EQ(fs::exists(folder.path() / name), stays) << name;
}

TEST(write_file_and_backup, LeavesAWriteProtectedFileAndItsBackupAlone) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("my.lbr", "old"), backup = folder.write("my.lbr.bak", "older");
  fs::permissions(file, fs::perms::owner_read);
  // The protection is noticed before the backup is touched. Otherwise the backup would hold "old"
  // instead of "older", though nothing was replaced.
  EXPECT_EQ(write_file_and_backup(file, "new", backup, "old"), "Permission denied: the file is write-protected");
  EXPECT_NE(write_file(file, "new"), "");
  EXPECT_EQ(read_file(file).text + " " + read_file(backup).text, "old older");
}

// The last argument is the text the caller has read before. If the file holds something else by
// now, nothing is written. The file holds "his", so expecting "old" fails and expecting "his"
// succeeds.
TEST(write_changed_file, LeavesWhatSomebodyHasSavedMeanwhile) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("my.lbr", "his");
  EXPECT_EQ(write_changed_file(file, "new", "old"), kSavedMeanwhile);
  EXPECT_EQ(write_file_and_backup(file, "new", folder.path() / "my.lbr.bak", "old"), kSavedMeanwhile);
  EXPECT_EQ(read_file(file).text, "his");
  EXPECT_EQ(write_changed_file(file, "new", "his"), "");
  EXPECT_EQ(read_file(file).text, "new");
}

// A backup is made when there is an old text and it differs from the new one. An existing backup
// isn't overwritten: "mine" stays in `my.brd.bak`, and the later "new" goes to `my.brd-2.bak`.
TEST(write_file_keeping_old, KeepsOnlyWhatIsReplaced) {
  const TemporaryFolder folder;
  const fs::path file = folder.path() / "my.brd", backup = folder.path() / "my.brd.bak";
  EXPECT_EQ(write_file_keeping_old(file, "mine").backup, std::nullopt);
  EXPECT_EQ(write_file_keeping_old(file, "new").backup, path_text(backup));
  EXPECT_EQ(write_file_keeping_old(file, "new").backup, std::nullopt);  // the first copy would be lost
  EXPECT_EQ(write_file_keeping_old(file, "newer").backup, path_text(folder.path() / "my.brd-2.bak"));
  EXPECT_EQ(read_file(file).text + " " + read_file(backup).text, "newer mine");
  EXPECT_NE(write_file_keeping_old(folder.path(), "text").problem, "");
}

TEST(append_line, MakesItsFolderAndKeepsEveryLine) {
  const TemporaryFolder folder;
  const fs::path file = folder.path() / "new" / "actions.jsonl";
  for (const char* line : {"one", "two"}) EXPECT_EQ(append_line(file, line), "");
  EXPECT_EQ(read_file(file).text, "one\ntwo\n");
}

// The functions return an error code, so false means success. `flush_file` adds to the end, which
// turns "mi" and "ne" into "mine", and the second attempt to create the file leaves that text
// alone.
TEST(create_new_file, SucceedsOnce) {
  const TemporaryFolder folder;
  const fs::path file = folder.path() / "claim";
  EXPECT_FALSE(create_new_file(file));
  for (const char* text : {"mi", "ne"}) EXPECT_FALSE(flush_file(file, text));
  EXPECT_EQ(create_new_file(file), std::errc::file_exists);
  EXPECT_EQ(read_file(file).text, "mine");
}

// One path leads through a file as if it were a folder, the other names a folder itself. Both must
// be reported, and the folder must still be there.
TEST(write_file, SaysWhenNothingWasWritten) {
  const TemporaryFolder folder;
  folder.write("file", "");
  EXPECT_NE(write_file(folder.path() / "file" / "below", "x"), "");
  EXPECT_NE(write_file(folder.path(), "x"), "");
  EXPECT_TRUE(fs::is_directory(folder.path()));
}

TEST(update_json_file, LosesNoParallelChange) {
  const TemporaryFolder folder;
  const fs::path file = folder.path() / "prefs.json";
  std::vector<std::thread> threads;
  for (int i = 0; i < 16; ++i)
    threads.emplace_back([&, i] {
      // Thread i sets the keys i * 10 to i * 10 + 9, so 16 threads make 160 different keys. If
      // reading, changing and writing weren't one step, a thread could write back an old state and
      // the count would fall short.
      for (int j = 0; j < 10; ++j)
        EXPECT_EQ(update_json_file(file, [&](Json& prefs) { prefs.set(std::to_string(i * 10 + j), true); }), "");
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(read_json_file(file)->size(), 160u);
}

// Text that isn't valid JSON doesn't stop the update, which starts from an empty object. The
// damaged text is kept under another name in the same folder, once, so that it can still be
// rescued.
TEST(update_json_file, SetsADamagedFileAside) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("prefs.json", "{\"half\": ");
  EXPECT_EQ(update_json_file(file, [](Json& prefs) { prefs.set("a", 1); }), "");
  EXPECT_EQ(read_file(file).text, "{\"a\":1}");
  int kept = 0;
  for (const auto& entry : fs::directory_iterator(folder.path()))
    kept += entry.path() != file && read_file(entry.path()).text == "{\"half\": ";
  EXPECT_EQ(kept, 1);
}

// Unlike damaged text, a path that can't be read is an error. It is neither set aside nor
// replaced.
TEST(update_json_file, LeavesAnUnreadableFileAlone) {
  const TemporaryFolder folder;
  fs::create_directories(folder.path() / "prefs.json" / "inside");  // a folder of that name can't be read as a file
  EXPECT_NE(update_json_file(folder.path() / "prefs.json", [](Json& prefs) { prefs.set("a", 1); }), "");
  EXPECT_TRUE(fs::exists(folder.path() / "prefs.json" / "inside"));
}

TEST(read_file_tail, StartsAtALine) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("log", "first line\nsecond\nthird\n");
  // The last 10 bytes are "ond\nthird\n". The cut line is dropped up to its end, which leaves
  // "third\n". With 1000 bytes nothing is cut, so the first line stays.
  EXPECT_EQ(read_file_tail(file, 10).text, "third\n");
  EXPECT_EQ(read_file_tail(file, 1000).text, "first line\nsecond\nthird\n");
}
