#include "core/system/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "core/base/json.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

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
  fs::create_symlink("new/library.lbr", link);
  EXPECT_EQ(write_file(link, "new"), "");
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(read_file(folder.path() / "new" / "library.lbr").text, "new");
}

TEST(read_file, RefusesWhatHasNoEnd) {
  const TemporaryFolder folder;
  const fs::path pipe = folder.path() / "pipe.lbr";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  for (const fs::path& path : {pipe, fs::path("/dev/zero")})
    EXPECT_EQ(read_file(path).status, ReadStatus::unreadable) << path;
}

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
      for (int j = 0; j < 10; ++j)
        EXPECT_EQ(update_json_file(file, [&](Json& prefs) { prefs.set(std::to_string(i * 10 + j), true); }), "");
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(read_json_file(file)->size(), 160u);
}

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

TEST(update_json_file, LeavesAnUnreadableFileAlone) {
  const TemporaryFolder folder;
  fs::create_directories(folder.path() / "prefs.json" / "inside");  // a folder of that name can't be read as a file
  EXPECT_NE(update_json_file(folder.path() / "prefs.json", [](Json& prefs) { prefs.set("a", 1); }), "");
  EXPECT_TRUE(fs::exists(folder.path() / "prefs.json" / "inside"));
}

TEST(read_file_tail, StartsAtALine) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("log", "first line\nsecond\nthird\n");
  EXPECT_EQ(read_file_tail(file, 10).text, "third\n");
  EXPECT_EQ(read_file_tail(file, 1000).text, "first line\nsecond\nthird\n");
}
