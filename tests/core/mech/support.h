// What the tests of the mechanical journal share.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/base/text.h"
#include "core/mech/store.h"

/// JSON written with single quotes.
inline Json value_of(std::string_view text) { return parse_json(replace_all(text, "'", "\"")).value(); }

/// "code: message" of the `JournalError` that `work` throws; empty when it throws none.
template <typename Work>
std::string journal_error(Work work) {
  try {
    work();
  } catch (const JournalError& error) {
    return error.code + ": " + error.message;
  }
  return {};
}

/// The members of `whole` that `wanted` has, however deep: for comparing only what a test is about.
inline Json part_of(const Json& whole, const Json& wanted) {
  if (!whole.is_object() || !wanted.is_object()) return whole;
  Json part = Json::object();
  for (const auto& [key, value] : wanted.members()) part.set(key, part_of(whole[key], value));
  return part;
}

inline testing::AssertionResult has_members(const Json& whole, const Json& wanted) {
  const Json part = part_of(whole, wanted);
  if (part == wanted) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "found " << part << "\nwanted " << wanted << "\nin " << whole;
}

#define EXPECT_HAS(actual, members) EXPECT_TRUE(has_members((actual), value_of(members)))

/// For as long as it lives, SQLite refuses to write a record in that phase into the journal of that folder.
class RefusedPhase {
 public:
  RefusedPhase(const std::filesystem::path& folder, std::string_view phase) : opener_{folder} {
    opener_.open(true);
    Database(opener_.database)
        .execute(fill("CREATE TRIGGER refusal BEFORE INSERT ON operations "
                      "WHEN json_extract(CAST(NEW.record_json AS TEXT), '$.phase') = '{}' BEGIN SELECT RAISE(ABORT, "
                      "'no room'); END",
                      {phase}));
  }
  ~RefusedPhase() { Database(opener_.database).execute("DROP TRIGGER refusal"); }

 private:
  OperationStoreOpener opener_;
};
