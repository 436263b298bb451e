/*
 * Picks texts out of JSON values without converting other types, so a number or null counts as
 * absent.
 */
#include "core/base/members.h"

std::string text_member(const Json& record, std::string_view key, std::string_view fallback) {
  return opt_text_member(record, key).value_or(std::string(fallback));
}

std::optional<std::string> opt_text_member(const Json& record, std::string_view key) {
  // A missing key, or a record that is no object, reads as null and so gives nullopt.
  const Json& value = record[key];
  return value.is_text() ? std::optional(value.as_text()) : std::nullopt;
}

std::optional<std::string> opt_text_member(const Json& record, std::initializer_list<std::string_view> keys) {
  // An empty text counts as found and ends the search.
  for (const std::string_view key : keys)
    if (auto value = opt_text_member(record, key)) return value;
  return std::nullopt;
}

std::vector<std::string> text_items(const Json& list) {
  std::vector<std::string> texts;
  for (const Json& item : list.items())
    if (item.is_text()) texts.push_back(item.as_text());
  return texts;
}
