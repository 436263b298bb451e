// The durable half of the journal: one SQLite file with a row for each operation. It is never repaired, reset or
// migrated. Whatever fails throws `JournalError`.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/mech/canonical.h"
#include "core/mech/database.h"

inline constexpr int kStorageVersion = 1;
inline constexpr std::uint64_t kDatabaseByteLimit = 64 << 20;

struct OperationRow {
  OperationKey key;
  std::string record_json;
  std::string record_digest;
};

/// One opening of the database. Dropped without `commit`, it leaves the file as it was.
class OperationStore {
 public:
  explicit OperationStore(Database database) : database_(std::move(database)) {}

  std::optional<OperationRow> get(const OperationKey& key);
  std::vector<OperationRow> load_all();
  std::int64_t count();
  /// Replaces a row of the same key.
  void put(const OperationRow& row);
  void commit() &&;  // and closes the database

 private:
  Database database_;
};

struct OperationStoreOpener {
  std::filesystem::path folder;
  std::filesystem::path database = folder / "operations-v1.sqlite3";
  std::uint64_t byte_limit = kDatabaseByteLimit;

  /// A writer always gets a store: made when missing, found intact, and holding the write lock. A reader creates
  /// nothing, and gets nothing while no operation was ever journaled.
  std::optional<OperationStore> open(bool writable) const;
};
