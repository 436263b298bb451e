/*
 * Reads verb arguments leniently: a member that is absent or of another type gives nothing, an
 * empty result or the fallback, and no error. The variants with several keys ask the single-key
 * ones in the order given and stop at the first hit.
 */
#include "bridge/common/arguments.h"

#include "core/base/text.h"

std::optional<std::string> arg_str(const Json& args, std::string_view key) {
  const Json& value = args[key];
  return value.is_text() ? std::optional(value.as_text()) : std::nullopt;
}

std::optional<std::string> arg_str(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto value = arg_str(args, key)) return value;
  return std::nullopt;
}

std::vector<std::string> arg_str_list(const Json& args, std::string_view key) {
  std::vector<std::string> texts;
  for (const Json& item : args[key].items())
    if (item.is_text()) texts.push_back(item.as_text());
  return texts;
}

std::int64_t count_arg(const Json& args, std::string_view key, std::int64_t fallback) {
  // -1 marks whatever isn't a whole number and so falls in with real negative values: -5 and "3"
  // both give the fallback, while 0 is kept.
  const std::int64_t count = args[key].as_int(-1);
  return count < 0 ? fallback : count;
}

std::vector<std::string> names_arg(const Json& value, std::string_view separator) {
  std::vector<std::string> pieces;
  // Only a text is split; an entry of an array stays one name even if it holds the separator. Both
  // then go through the same trimming, so "A;; B" gives A and B.
  if (value.is_text()) pieces = split(value.as_text(), separator);
  for (const Json& item : value.items())
    if (item.is_text()) pieces.push_back(item.as_text());
  std::vector<std::string> names;
  for (const std::string& piece : pieces)
    if (const std::string_view name = trim(piece); !name.empty()) names.emplace_back(name);
  return names;
}

std::optional<std::string> arg_path(const Json& args, std::string_view key) {
  const std::string& text = args[key].as_text();
  return text.empty() ? std::nullopt : std::optional(replace_all(text, "\\", "/"));
}

std::string arg_first_path(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto path = arg_path(args, key)) return *path;
  return {};
}
