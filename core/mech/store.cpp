/*
 * Opens the journal's SQLite file and reads and writes its rows. `OperationStoreOpener::open`
 * checks identity, version, columns and size before it hands out a store; for writing it also
 * creates what is missing and begins a transaction. What `put` writes lasts only after `commit`,
 * as closing the connection without it rolls back.
 */
#include "core/mech/store.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/mech/store_folder.h"

namespace fs = std::filesystem;

namespace {

constexpr std::int64_t kApplicationId = 0x5A524E4D;  // "ZRNM"
constexpr const char* kCorrupt = "operation_storage_corrupt";
// Table, application id and version go into one transaction, so they appear together or not at
// all. `synchronous` stands before BEGIN because SQLite doesn't change it inside a transaction.
constexpr const char* kCreation =
    "PRAGMA synchronous=FULL; BEGIN IMMEDIATE; CREATE TABLE operations (session_id TEXT NOT NULL, operation_id TEXT "
    "NOT NULL, record_json BLOB NOT NULL, record_digest TEXT NOT NULL, PRIMARY KEY(session_id,operation_id)); PRAGMA "
    "application_id={}; PRAGMA user_version={}; COMMIT;";

void write_empty_journal(const fs::path& file) {
  // The temporary connection closes at the end of this statement, before the caller goes on with
  // the file.
  Database(file).execute(fill(kCreation, {std::to_string(kApplicationId), std::to_string(kStorageVersion)}));
}

void check_is_journal(Database& database) {
  // Comes before the version check, so a database of another program isn't mistaken for another
  // journal version.
  if (database.number("PRAGMA application_id") != kApplicationId)
    throw JournalError{kCorrupt, "Storage is not an operation journal; it will not be reset."};
  if (database.number("PRAGMA user_version") != kStorageVersion)
    throw JournalError{"operation_storage_version",
                       "Unsupported operation journal version; automatic migration is disabled."};
  std::vector<std::string> columns;
  for (const Database::Row& column : database.query("PRAGMA table_info(operations)")) columns.push_back(column[1]);
  // The order counts as well as the names, because `put` inserts by position.
  if (columns != std::vector<std::string>{"session_id", "operation_id", "record_json", "record_digest"})
    throw JournalError{kCorrupt, "Operation journal schema is invalid."};
}

void check_size(const fs::path& file, std::uint64_t byte_limit) {
  std::error_code error;
  const std::uintmax_t size = fs::file_size(file, error);
  if (!error && size > byte_limit)
    throw JournalError{"operation_storage_full", "Operation journal exceeds its database byte limit."};
}

void begin_writing(Database& database, std::uint64_t byte_limit) {
  // `number` gives 0 without a row; the lower bound of 1 keeps the division below valid.
  const auto page_size = static_cast<std::uint64_t>(std::max<std::int64_t>(database.number("PRAGMA page_size"), 1));
  // Rounded down: a limit of 1000000 bytes at 4096 a page allows 244 pages, or 999424 bytes.
  // SQLite refuses to grow the file beyond that.
  database.execute("PRAGMA max_page_count=" + std::to_string(std::max<std::uint64_t>(byte_limit / page_size, 1)));
  const std::vector<Database::Row> findings = database.query("PRAGMA quick_check");
  if (findings.empty() || findings[0][0] != "ok")
    throw JournalError{kCorrupt, "Operation database integrity check failed."};
  // Takes the write lock now, so no other connection can change a record between its reading and
  // `put`.
  database.execute("BEGIN IMMEDIATE");
}

}  // namespace

std::optional<OperationRow> OperationStore::get(const OperationKey& key) {
  std::vector<Database::Row> rows =
      database_.query("SELECT record_json,record_digest FROM operations WHERE session_id=?1 AND operation_id=?2",
                      {{key.first}, {key.second}});
  if (rows.empty()) return std::nullopt;
  return OperationRow{key, std::move(rows[0][0]), std::move(rows[0][1])};
}

std::vector<OperationRow> OperationStore::load_all() {
  std::vector<OperationRow> rows;
  for (Database::Row& row : database_.query("SELECT session_id,operation_id,record_json,record_digest FROM operations"))
    rows.push_back({{std::move(row[0]), std::move(row[1])}, std::move(row[2]), std::move(row[3])});
  return rows;
}

std::int64_t OperationStore::count() { return database_.number("SELECT COUNT(*) FROM operations"); }

void OperationStore::put(const OperationRow& row) {
  // A row with the same key is replaced, so the table holds one record for each operation.
  database_.query(
      "INSERT OR REPLACE INTO operations VALUES (?1,?2,?3,?4)",
      {{row.key.first}, {row.key.second}, {.bytes = row.record_json, .is_blob = true}, {row.record_digest}});
}

// The connection moves into a temporary that closes after COMMIT, so the store can't be used
// again; if COMMIT throws, closing rolls back.
void OperationStore::commit() && { Database(std::move(database_)).execute("COMMIT"); }

std::optional<OperationStore> OperationStoreOpener::open(bool writable) const {
  check_store_folder(folder);
  if (writable) make_store_folder(folder);
  check_side_files(database);
  // A file that can't be looked at may well be there: SQLite says what is wrong with it.
  if (std::error_code error; !fs::exists(database, error) && !error) {
    if (!writable) return std::nullopt;
    publish_new_database(database, write_empty_journal);
  }
  // `Database` needs a file that exists, so a new one has to be published before this.
  Database connection(database);
  connection.execute("PRAGMA synchronous=FULL");
  check_is_journal(connection);
  check_size(database, byte_limit);
  if (writable) begin_writing(connection, byte_limit);
  return OperationStore(std::move(connection));
}
