#include "core/mech/database.h"

#include <sqlite3.h>

#include "core/base/numbers.h"
#include "core/mech/canonical.h"
#include "core/system/clock.h"

namespace {

constexpr int kBusyTimeoutMs = 2000;
constexpr int kTries = 10;
constexpr double kBetweenTries = 0.05;

Database::Row read_row(sqlite3_stmt* statement) {
  Database::Row row;
  for (int column = 0; column < sqlite3_column_count(statement); ++column) {
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, column));
    row.emplace_back(bytes, bytes + sqlite3_column_bytes(statement, column));
  }
  return row;
}

}  // namespace

Database::Database(const std::filesystem::path& file) : connection_(nullptr, sqlite3_close) {
  // While another program, such as a virus scanner, holds the file, SQLite on Windows opens it for reading only.
  for (int tries = 0; tries == 0 || (tries < kTries && sqlite3_db_readonly(connection_.get(), "main") == 1); ++tries) {
    if (tries > 0) sleep_secs(kBetweenTries);
    sqlite3* opened = nullptr;
    const int status = sqlite3_open_v2(file.string().c_str(), &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, {});
    connection_.reset(opened);
    require(status == SQLITE_OK);
  }
  require(sqlite3_busy_timeout(connection_.get(), kBusyTimeoutMs) == SQLITE_OK);
}

void Database::execute(const std::string& sql) {
  require(sqlite3_exec(connection_.get(), sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK);
}

std::vector<Database::Row> Database::query(const char* sql, std::initializer_list<Parameter> parameters) {
  sqlite3_stmt* prepared = nullptr;
  require(sqlite3_prepare_v2(connection_.get(), sql, -1, &prepared, nullptr) == SQLITE_OK);
  const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> statement(prepared, sqlite3_finalize);
  int index = 0;
  for (const auto& [bytes, is_blob] : parameters) {
    const int status =
        is_blob ? sqlite3_bind_blob64(prepared, ++index, bytes.data(), bytes.size(), SQLITE_STATIC)
                : sqlite3_bind_text64(prepared, ++index, bytes.data(), bytes.size(), SQLITE_STATIC, SQLITE_UTF8);
    require(status == SQLITE_OK);
  }
  std::vector<Row> rows;
  int status = 0;
  while ((status = sqlite3_step(prepared)) == SQLITE_ROW) rows.push_back(read_row(prepared));
  require(status == SQLITE_DONE);
  return rows;
}

std::int64_t Database::number(const char* sql) {
  const std::vector<Row> rows = query(sql);
  return rows.empty() ? 0 : parse_integer(rows[0][0]).value_or(0);
}

void Database::require(bool succeeded) const {
  if (!succeeded)
    throw JournalError{"operation_storage_failed", std::string("sqlite3.Error: ") + sqlite3_errmsg(connection_.get())};
}
