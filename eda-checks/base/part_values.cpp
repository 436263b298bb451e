#include "eda-checks/base/part_values.h"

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

std::string format_capacitance(double farads) {
  if (farads >= 1e-6) return plain_number_text(round_to(farads / 1e-6, 3)) + "u";
  if (farads >= 1e-9) return plain_number_text(round_to(farads / 1e-9, 3)) + "n";
  return plain_number_text(round_to(farads / 1e-12, 3)) + "p";
}

}  // namespace eda
