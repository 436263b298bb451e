// As much of SQLite as the operation store needs. Whatever fails throws `JournalError`.
#pragma once

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct sqlite3;

/// A connection to a file that exists, for one thread. Closing it rolls back what isn't committed.
class Database {
 public:
  struct Parameter {
    std::string_view bytes;
    bool is_blob = false;
  };
  /// Each column as its bytes; a number as its digits.
  using Row = std::vector<std::string>;

  explicit Database(const std::filesystem::path& file);

  /// Runs one or more statements.
  void execute(const std::string& sql);
  /// Runs one statement with ?1, ?2 … bound.
  std::vector<Row> query(const char* sql, std::initializer_list<Parameter> parameters = {});
  /// The first column of the first row; 0 without one.
  std::int64_t number(const char* sql);

 private:
  void require(bool succeeded) const;

  std::unique_ptr<sqlite3, int (*)(sqlite3*)> connection_;
};
