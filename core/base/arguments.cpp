#include "core/base/arguments.h"

#include <algorithm>
#include <cmath>

#include "core/base/choice.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"

namespace {

constexpr std::size_t kShownOfValue = 80;

std::optional<double> number_in(const Json& value) {
  if (value.is_text()) return parse_number(trim(value.as_text()), true);
  return value.is_number() ? std::optional(value.as_double()) : std::nullopt;
}

std::optional<std::string> text_in(const Json& value) {
  if (value.is_integer()) return json_text(value);
  return value.is_text() ? std::optional(value.as_text()) : std::nullopt;
}

std::optional<std::int64_t> whole_number(const Json& args, std::string_view key, std::string_view must_be) {
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  if (value.is_integer() && value.as_double() < 9e18) return value.as_int();
  constexpr double kMost = 9e15;  // beyond it a double holds no odd numbers
  const std::optional<double> number = number_in(value);
  if (!number || std::trunc(*number) != *number || std::abs(*number) > kMost) throw BadArgument(key, value, must_be);
  return static_cast<std::int64_t>(*number);
}

std::string place_in_list(std::string_view key, std::size_t index) {
  return fill("{}[{}]", {key, std::to_string(index)});
}

std::vector<double> numbers_in(std::string_view name, const Json& value, std::size_t count) {
  std::vector<double> numbers;
  for (const Json& item : value.items())
    if (const auto number = number_in(item)) numbers.push_back(*number);
  if (numbers.size() != count || value.size() != count)
    throw BadArgument(name, value, fill("a list of {} numbers", {std::to_string(count)}));
  return numbers;
}

}  // namespace

BadArgument::BadArgument(std::string_view name, const Json& value, std::string_view must_be)
    : BadArgument(name, fill("must be {}, not {}", {must_be, first_chars(json_text(value), kShownOfValue)})) {}

BadArgument::BadArgument(std::string_view name, std::string_view fault)
    : std::runtime_error(fill("{} {}", {name, fault})), name_(name), fault_(fault) {}

BadArgument BadArgument::within(std::string_view place) const { return {fill("{}.{}", {place, name_}), fault_}; }

std::optional<std::string> arg_str(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  std::optional<std::string> text = text_in(value);
  if (!text) throw BadArgument(key, value, "a text");
  return text;
}

std::optional<std::string> arg_str(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto value = arg_str(args, key)) return value;
  return std::nullopt;
}

std::string text_arg(const Json& args, std::string_view key, std::string_view fallback) {
  return arg_str(args, key).value_or(std::string(fallback));
}

std::string required_text_arg(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (std::string text = text_arg(args, key); !trim(text).empty()) return text;
  throw BadArgument(*keys.begin(), "is required");
}

std::string word_arg(const Json& args, std::string_view key, const std::vector<std::string>& words,
                     std::string_view fallback) {
  const Json& value = args[key];
  if (value.is_null()) return std::string(fallback);
  for (const std::string& word : words)
    if (value.is_text() && ascii_iequals(trim(value.as_text()), word)) return word;
  throw BadArgument(key, value, (words.size() > 1 ? "one of " : "") + join(words, ", "));
}

std::optional<double> arg_number(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  const std::optional<double> number = number_in(value);
  if (!number) throw BadArgument(key, value, "a number");
  return number;
}

double number_arg(const Json& args, std::string_view key, double fallback) {
  return arg_number(args, key).value_or(fallback);
}

std::int64_t int_arg(const Json& args, std::string_view key, std::int64_t fallback) {
  return whole_number(args, key, "a whole number").value_or(fallback);
}

std::int64_t count_arg(const Json& args, std::string_view key, std::int64_t fallback) {
  constexpr std::string_view must_be = "a whole number of 0 or more";
  const std::int64_t count = whole_number(args, key, must_be).value_or(fallback);
  if (count < 0 && !args[key].is_null()) throw BadArgument(key, args[key], must_be);
  return count;
}

bool flag_arg(const Json& args, std::string_view key, bool fallback) {
  const Json& value = args[key];
  if (value.is_null()) return fallback;
  const std::string_view word = trim(value.as_text());
  const bool is_true = value.is_true() || ascii_iequals(word, "true");
  if (!is_true && !value.is_false() && !ascii_iequals(word, "false")) throw BadArgument(key, value, "true or false");
  return is_true;
}

const Json::Array& list_arg(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_null() && !value.is_array()) throw BadArgument(key, value, "a list");
  return value.items();
}

const Json::Array& rows_arg(const Json& args, std::string_view key) {
  const Json::Array& rows = list_arg(args, key);
  for (std::size_t i = 0; i < rows.size(); ++i)
    if (!rows[i].is_object()) throw BadArgument(place_in_list(key, i), rows[i], "an object");
  return rows;
}

const Json& object_arg(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_null() && !value.is_object()) throw BadArgument(key, value, "an object");
  return value;
}

void check_members(const Json& record, std::initializer_list<std::string_view> known) {
  for (const auto& [name, value] : record.members())
    if (std::ranges::find(known, name) == known.end())
      throw BadArgument(name, fill("isn't known here: it takes {}", {join({known.begin(), known.end()}, ", ")}));
}

std::optional<std::vector<double>> arg_numbers(const Json& args, std::string_view key, std::size_t count) {
  if (args[key].is_null()) return std::nullopt;
  return numbers_in(key, args[key], count);
}

std::vector<std::vector<double>> number_rows_arg(const Json& args, std::string_view key, std::size_t count) {
  std::vector<std::vector<double>> rows;
  for (const Json& row : list_arg(args, key)) rows.push_back(numbers_in(place_in_list(key, rows.size()), row, count));
  return rows;
}

std::optional<std::vector<std::string>> arg_texts(const Json& args, std::string_view key) {
  if (args[key].is_null()) return std::nullopt;
  std::vector<std::string> texts;
  for (const Json& item : list_arg(args, key)) {
    const std::optional<std::string> text = text_in(item);
    if (!text) throw BadArgument(place_in_list(key, texts.size()), item, "a text");
    texts.push_back(*text);
  }
  return texts;
}

std::vector<std::string> texts_arg(const Json& args, std::string_view key) {
  return arg_texts(args, key).value_or(std::vector<std::string>());
}

std::vector<std::string> names_arg(const Json& args, std::string_view key, std::string_view separator) {
  const Json& value = args[key];
  std::vector<std::string> names;
  for (const std::string& piece : value.is_array() ? texts_arg(args, key) : split(text_arg(args, key), separator))
    if (const std::string_view name = trim(piece); !name.empty()) names.emplace_back(name);
  return names;
}

std::optional<std::string> arg_path(const Json& args, std::string_view key) {
  const std::string text = text_arg(args, key);
  return text.empty() ? std::nullopt : std::optional(replace_all(text, "\\", "/"));
}

std::string path_arg(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto path = arg_path(args, key)) return *path;
  return {};
}

Json thrown_failure(std::string_view verb, const std::exception& error) {
  if (dynamic_cast<const BadArgument*>(&error))
    return failure("bad_args", error.what(), "fusion_describe tells what a verb takes.");
  if (const auto* several = dynamic_cast<const Ambiguous*>(&error)) return several->answer();
  return failure("internal_error", fill("{} failed inside the program: {}", {verb, error.what()}),
                 "This is a fault of the program, not of your arguments. Other verbs go on working.");
}
