/*
 * Runs the operation store on real SQLite files: what a commit keeps, which files it refuses, how
 * large it may grow and how several writers create it together. A store comes from an opener and
 * holds changes that count only once it is committed. Many tests damage or replace the file from
 * outside and then look at the error, and some also check that the file was left as it was.
 */
#include "core/mech/store.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "core/system/files.h"
#include "tests/core/mech/support.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

class operation_store : public testing::Test {
 protected:
  // Each call opens a store of its own and commits it, so records pass between calls only through
  // the file. commit() takes the store as an rvalue, which must not be used afterwards.
  void put(const std::string& id, const std::string& record) {
    OperationStore store = *opener.open(true);
    store.put({{"s", id}, record, "digest"});
    std::move(store).commit();
  }
  std::string refusal(bool writable) {
    return journal_error([&] { opener.open(writable); });
  }
  // Throws if the folder doesn't exist yet.
  std::ptrdiff_t files() { return std::distance(fs::directory_iterator(opener.folder), {}); }

  TemporaryFolder home;
  OperationStoreOpener opener{home.path() / "a" / "journal"};
};

TEST_F(operation_store, KeepsWhatWasCommittedAndNothingElse) {
  // Reading a journal that was never created yields nothing, and must not create its folders
  // either.
  EXPECT_FALSE(opener.open(false));
  EXPECT_TRUE(fs::is_empty(home.path()));

  // The length is given because the literal would otherwise end at the zero byte. Quote, zero and
  // semicolon must all reach the database as plain data.
  const std::string odd_id("it's\0;", 6);
  put(odd_id, "first");
  put(odd_id, "second");
  // Never committed, so the record is gone when the store is destroyed.
  opener.open(true)->put({{"s", "dropped"}, "third", "digest"});

  const std::vector<OperationRow> rows = opener.open(false)->load_all();
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].key, OperationKey("s", odd_id));
  EXPECT_EQ(opener.open(false)->get({"s", odd_id})->record_json, "second");
  EXPECT_FALSE(opener.open(false)->get({"s", "it's"}));
  EXPECT_EQ(files(), 1);
  // SQLite keeps the application ID in bytes 68 to 71 of the file; it marks the file as a journal.
  EXPECT_EQ(read_file(opener.database).text.substr(68, 4), "ZRNM");
  EXPECT_EQ(Database(opener.database).query("SELECT typeof(record_json) FROM operations")[0][0], "blob");
}

TEST_F(operation_store, LeavesAFileAloneThatIsNotItsOwn) {
  const std::pair<const char*, const char*> cases[] = {
      {"PRAGMA application_id=7",
       "operation_storage_corrupt: Storage is not an operation journal; it will not be reset."},
      {"PRAGMA user_version=2",
       "operation_storage_version: Unsupported operation journal version; automatic migration is disabled."},
      {"ALTER TABLE operations ADD COLUMN fifth", "operation_storage_corrupt: Operation journal schema is invalid."},
      {"DROP TABLE operations", "operation_storage_corrupt: Operation journal schema is invalid."},
  };
  for (const auto& [change, error] : cases) {
    // Every case starts from a fresh, valid journal, so only its own change can cause the error.
    fs::remove(opener.database);
    put("one", "record");
    Database(opener.database).execute(change);
    const std::string before = read_file(opener.database).text;
    EXPECT_EQ(refusal(true), error);
    EXPECT_EQ(refusal(false), error);
    EXPECT_TRUE(read_file(opener.database).text == before);
  }
  ASSERT_EQ(write_file(opener.database, std::string(200, 'x')), "");
  EXPECT_EQ(refusal(true), "operation_storage_failed: sqlite3.Error: file is not a database");
}

TEST_F(operation_store, WritesNothingIntoADamagedFile) {
  put("one", "record");
  std::string bytes = read_file(opener.database).text;
  bytes[39] = 5;  // the header counts free pages that aren't there
  ASSERT_EQ(write_file(opener.database, bytes), "");
  EXPECT_EQ(refusal(true), "operation_storage_corrupt: Operation database integrity check failed.");
  // The integrity check bars only writers; the records can still be read.
  EXPECT_EQ(opener.open(false)->count(), 1);
}

TEST_F(operation_store, StaysUnderItsByteLimit) {
  // SQLite fills whole pages, so one record of 15,000 bytes fits with the schema and a second
  // doesn't.
  opener.byte_limit = 40'000;
  put("one", std::string(15'000, 'x'));
  EXPECT_EQ(journal_error([&] { put("two", std::string(15'000, 'x')); }),
            "operation_storage_failed: sqlite3.Error: database or disk is full");
  EXPECT_EQ(opener.open(false)->count(), 1);
  // One byte less than the file has: a journal already over the limit isn't even opened for
  // reading.
  opener.byte_limit = fs::file_size(opener.database) - 1;
  EXPECT_EQ(refusal(false), "operation_storage_full: Operation journal exceeds its database byte limit.");
}

TEST_F(operation_store, RefusesPathsThatLeadElsewhere) {
  // A folder stands where SQLite would put its write-ahead log.
  fs::create_directories(home.path() / "side" / "operations-v1.sqlite3-wal");
  const std::pair<fs::path, const char*> cases[] = {
      {"relative", "must be an absolute app-owned path"},
      {home.path() / "side" / "..", "must be an absolute app-owned path"},
      {home.write("file", "") / "journal", "cannot traverse links"},
      {home.path() / "side", "files cannot be links or special files"},
  };
  for (const auto& [folder, error] : cases) {
    opener = {folder};
    for (const bool writable : {false, true}) {
      EXPECT_TRUE(refusal(writable).starts_with("operation_storage_invalid_path")) << folder;
      EXPECT_TRUE(contains(refusal(writable), error)) << folder;
    }
  }
}

TEST_F(operation_store, StopsCreatingAfterManyCreationsThatNeverEnded) {
  for (int i = 0; i < 32; ++i) home.write("a/journal/.operations-v1-" + std::to_string(i) + ".tmp", "");
  EXPECT_TRUE(refusal(true).starts_with("operation_storage_unavailable"));
  // The refused attempt left no temporary file of its own.
  EXPECT_EQ(files(), 32);
  fs::remove(opener.folder / ".operations-v1-0.tmp");
  EXPECT_EQ(refusal(true), "");
}

TEST_F(operation_store, IsOneFileForAllWhoCreateItAtOnce) {
  std::atomic<int> missing = 3;  // no std::latch: in this compiler's, for Windows, a thread can wait for ever
  std::vector<std::future<std::string>> writers;
  for (const char* id : {"a", "b", "c"})
    writers.push_back(std::async(std::launch::async, [&, id] {
      // Each thread counts itself in and waits for the others, so that all three try to create the
      // file at about the same time.
      for (--missing; missing > 0;) std::this_thread::yield();
      std::string error;
      // Trying again is harmless: the same key and record are written.
      do error = journal_error([&] { put(id, "record"); });
      while (contains(error, "locked"));  // on a busy machine
      return error;
    }));
  for (auto& writer : writers) EXPECT_EQ(writer.get(), "");
  EXPECT_EQ(opener.open(false)->count(), 3);
  EXPECT_EQ(files(), 1);
}

}  // namespace
