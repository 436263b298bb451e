#include "eda-checks/base/part_values.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>

#include "core/base/numbers.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "core/base/value_words.h"

namespace eda {
namespace {

/// Without a letter nobody knows its unit: "100" may be ohms or picofarads.
struct Amount {
  double number;
  bool has_unit;
};

/// What a part's value begins with: 4k7, 100R, "15 nH", 10uF/50V. Nothing for a rating, as of a fuse.
std::optional<Amount> parse_amount(std::string_view value) {
  const std::vector<ValueWord> words = value_words(value);
  if (words.empty() || !words.front().quantity || !words.front().rating.empty()) return std::nullopt;
  const ValueWord::Quantity& quantity = *words.front().quantity;
  return Amount{quantity.number, !(quantity.prefix + quantity.unit).empty()};
}

bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }

/// Whether one of its words is that of a type, with letters and at least three digits: not 940nm, LED0603, SOT223,
/// 1X10.
bool names_type(std::string_view text) {
  static const re2::RE2 size(
      "[0-9]+[A-Z]+|[A-Z]*(?:01005|0201|0402|0603|0805|1206|1210|1812|2010|2512)|(?:SOT|SOD|SC|TO|DO)[0-9]+|"
      "[0-9]+X[0-9]+[A-Z]*");
  return std::ranges::any_of(value_words(text), [](const ValueWord& word) {
    return !word.quantity && std::ranges::count_if(word.text, is_digit) > 2 && !re2::RE2::FullMatch(word.text, size);
  });
}

/// The types that a text names, from their numbers on: 358DR2G for LM358DR2G, 111733 for AMS1117-3.3 and
/// "AMS1117 3.3V", and 11170 for an AMS1117-ADJ.
std::vector<std::string> type_numbers(std::string_view text) {
  static const re2::RE2 volts(R"(\s+(\d+(?:\.\d+)?)V\b)"), between(R"([\s_/,;()]+)"), signs("[^0-9A-Z]"),
      maker("^[0-9]?[A-Z]+"), adjustable(R"([\s-]ADJ\b)");
  std::string names = ascii_upper(text);
  re2::RE2::GlobalReplace(&names, volts, R"(-\1)");
  re2::RE2::GlobalReplace(&names, adjustable, "-0");
  re2::RE2::GlobalReplace(&names, between, " ");
  std::vector<std::string> numbers;
  for (std::string& name : split_words(names)) {
    if (!names_type(name)) continue;
    re2::RE2::GlobalReplace(&name, signs, "");
    re2::RE2::Replace(&name, maker, "");
    numbers.push_back(std::move(name));
  }
  return numbers;
}

/// Whether both may be one type. Behind its number, letters stand for its packing.
bool is_one_type(const std::string& one, const std::string& other) {
  const auto [end, other_end] = std::ranges::mismatch(one, other);
  if (end == one.end() || other_end == other.end()) return true;
  return !(is_digit(*end) && is_digit(*other_end)) && std::count_if(one.begin(), end, is_digit) > 2;
}

}  // namespace

std::optional<double> parse_capacitance(std::string_view value) {
  if (trim(value).starts_with('-')) return std::nullopt;
  const std::vector<ValueWord> words = value_words(ascii_lower(value));  // nobody has megafarads
  if (words.empty() || !words.front().quantity) return std::nullopt;
  const auto& [farads, prefix, unit] = *words.front().quantity;
  const bool is_capacitance = is_one_of(prefix, {"m", "u", "n", "p"}) && is_one_of(unit, {"", "F"});
  return is_capacitance ? std::optional(farads) : std::nullopt;
}

std::optional<double> value_amount(std::string_view value) {
  const std::optional<Amount> amount = parse_amount(value);
  return amount ? std::optional(amount->number) : std::nullopt;
}

bool amounts_differ(const std::vector<std::string>& values) {
  // What has a unit isn't compared with what has none.
  std::optional<double> first_with_unit, first_without;
  for (const std::string& value : values) {
    const std::optional<Amount> amount = parse_amount(value);
    if (!amount) continue;
    std::optional<double>& first = amount->has_unit ? first_with_unit : first_without;
    if (!first) first = amount->number;
    if (std::abs(*first - amount->number) > 0.01 * std::max(*first, amount->number)) return true;
  }
  return false;
}

bool values_meet(std::string_view one, std::string_view other) {
  const std::string text = ascii_upper(trim(one)), other_text = ascii_upper(trim(other));
  if (contains(text, other_text) || contains(other_text, text)) return true;
  std::vector<ValueWord> words = value_words(one), others = value_words(other);
  std::ranges::sort(words);
  std::ranges::sort(others);
  return std::ranges::includes(words, others) || std::ranges::includes(others, words);
}

bool types_differ(const std::vector<std::string>& texts) {
  std::vector<std::string> first;
  for (const std::string& text : texts) {
    const std::vector<std::string> types = type_numbers(text);
    if (first.empty()) first = types;
    const auto is_other = [&](const std::string& type) {
      return std::ranges::none_of(first, [&](const std::string& each) { return is_one_type(type, each); });
    };
    if (!types.empty() && std::ranges::all_of(types, is_other)) return true;
  }
  return false;
}

std::string format_capacitance(double farads) {
  if (farads >= 1e-6) return plain_number_text(round_to(farads / 1e-6, 3)) + "u";
  if (farads >= 1e-9) return plain_number_text(round_to(farads / 1e-9, 3)) + "n";
  return plain_number_text(round_to(farads / 1e-12, 3)) + "p";
}

}  // namespace eda
