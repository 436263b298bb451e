#include "eda-checks/base/part_values.h"

#include <algorithm>
#include <cmath>

#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

std::string_view without_trailing(std::string_view text, char c) {
  return text.substr(0, text.find_last_not_of(c) + 1);
}

std::optional<double> unit_factor(char letter) {
  switch (letter) {
    case 'm': return 1e-3;
    case 'u': return 1e-6;
    case 'n': return 1e-9;
    case 'p': return 1e-12;
    default: return std::nullopt;
  }
}

/// Without a letter nobody knows its unit: "100" may be ohms or picofarads.
struct Amount {
  double number;
  bool has_unit;
};

/// The first word, with one letter for "micro".
std::string amount_text(std::string_view value) {
  const std::string text = replace_all(replace_all(std::string(trim(value)), "\u00b5", "u"), "\u03bc", "u");
  return text.substr(0, text.find_first_of(" /,"));
}

/// `factor_of` tells what a letter multiplies by. It may stand in the place of the point: 4u7 is 4.7 micro.
std::optional<Amount> read_amount(std::string_view text, std::optional<double> (*factor_of)(char)) {
  std::string number;
  std::optional<double> factor;
  for (const char c : text) {
    if (is_digit(c) || c == '.') {
      number += c;
      continue;
    }
    if (factor) return std::nullopt;  // a second letter
    factor = factor_of(c);
    if (!factor) return std::nullopt;
    if (!contains(number, ".")) number += '.';
  }
  const std::optional<double> parsed = parse_number(without_trailing(number, '.'));
  if (!parsed) return std::nullopt;
  return Amount{*parsed * factor.value_or(1), factor.has_value()};
}

/// What a part's value begins with: 4k7, 100R, 15nH, 10uF/50V.
std::optional<Amount> parse_amount(std::string_view value) {
  std::string text = amount_text(value);
  for (const std::string_view unit : {"F", "f", "H", "h", "\u03a9", "\u2126", "Ohm", "ohm", "OHM"})
    if (text.ends_with(unit)) {
      text.resize(text.size() - unit.size());
      break;
    }
  return read_amount(text, [](char letter) -> std::optional<double> {
    switch (letter) {
      case 'R':
      case 'r': return 1;
      case 'K':
      case 'k': return 1e3;
      case 'M': return 1e6;  // "m" is a thousandth
      default: return unit_factor(ascii_lower(std::string_view(&letter, 1))[0]);
    }
  });
}

}  // namespace

std::optional<double> parse_capacitance(std::string_view value) {
  const std::string text = ascii_lower(amount_text(value));
  const std::optional<Amount> amount = read_amount(without_trailing(text, 'f'), unit_factor);
  return amount && amount->has_unit ? std::optional(amount->number) : std::nullopt;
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

std::string format_capacitance(double farads) {
  if (farads >= 1e-6) return plain_number_text(round_to(farads / 1e-6, 3)) + "u";
  if (farads >= 1e-9) return plain_number_text(round_to(farads / 1e-9, 3)) + "n";
  return plain_number_text(round_to(farads / 1e-12, 3)) + "p";
}

}  // namespace eda
