/*
 * Writes numbers as text, rounds them and reads them back. The shortest-digit writers first split
 * a value into sign, digits and decimal exponent, then lay the digits out around the point;
 * float_text adds a form with an exponent for very large and very small values. Both readers of
 * doubles go through parse_decimal, which insists on using up the whole text, and differ in how
 * they treat a plus sign, infinity and NaN.
 */
#include "core/base/numbers.h"

#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "core/base/text.h"

namespace {

struct Decimal {
  bool negative;
  std::string digits;  // the first is not 0, unless the value is 0
  int exponent;        // of the first digit: 1234.5 has 3
};

// Without a precision, to_chars writes the fewest digits that read back the same. 1234.5 comes as
// "1.2345e+03", which splits into the digits "12345" and the exponent 3.
Decimal shortest_decimal(double value) {
  // At most 17 digits, a point and "e-308" are written, 23 characters, so the result always fits.
  std::array<char, 40> buffer{};
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size(), std::abs(value), std::chars_format::scientific);
  const std::string_view text(buffer.data(), static_cast<std::size_t>(result.ptr - buffer.data()));
  const std::size_t e = text.find('e');
  // signbit also sees the minus of -0.0, which a comparison with 0 would miss.
  Decimal decimal{std::signbit(value), {}, std::atoi(std::string(text.substr(e + 1)).c_str())};
  for (const char c : text.substr(0, e))
    if (c != '.') decimal.digits += c;
  while (decimal.digits.size() > 1 && decimal.digits.ends_with('0')) decimal.digits.pop_back();
  return decimal;
}

/// Digits with a point where it belongs; no point when the value is whole.
std::string positional(const Decimal& decimal) {
  std::string out = decimal.negative ? "-" : "";
  const int count = static_cast<int>(decimal.digits.size());
  if (decimal.exponent < 0) {
    // 0.00012 has the digits "12" and the exponent -4, so three zeros follow the point.
    out.append("0.").append(static_cast<std::size_t>(-decimal.exponent - 1), '0').append(decimal.digits);
  } else if (decimal.exponent + 1 >= count) {
    // 1200 has the digits "12" and the exponent 3, so 3 + 1 - 2 = 2 zeros are added.
    out.append(decimal.digits).append(static_cast<std::size_t>(decimal.exponent + 1 - count), '0');
  } else {
    const auto whole = static_cast<std::size_t>(decimal.exponent + 1);
    out.append(decimal.digits, 0, whole).append(".").append(decimal.digits, whole);
  }
  return out;
}

const char* non_finite_text(double value) { return std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf"; }

/// Infinity for what is out of range.
std::optional<double> parse_decimal(std::string_view text) {
  // from_chars takes no plus sign. "+-5" keeps its plus and so fails the check below, instead of
  // being read as -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  const std::size_t first = text.starts_with('-') ? 1 : 0;
  // from_chars also reads "inf" and "nan".
  if (first >= text.size() || (text[first] != '.' && (text[first] < '0' || text[first] > '9'))) return std::nullopt;
  double value = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  // Hexadecimal ends here: of "0x10" only the "0" is read.
  if (result.ptr != text.data() + text.size()) return std::nullopt;
  // When the number is out of range, from_chars leaves `value` alone. strtod tells the two cases
  // apart: infinity for too large, zero or a tiny number for too small.
  if (result.ec != std::errc()) value = std::strtod(std::string(text).c_str(), nullptr);
  return value;
}

}  // namespace

std::string float_text(double value) {
  if (!std::isfinite(value)) return non_finite_text(value);
  const Decimal decimal = shortest_decimal(value);
  if (value == 0 || (decimal.exponent >= -4 && decimal.exponent <= 15)) {
    std::string text = positional(decimal);
    return text.find('.') == std::string::npos ? text + ".0" : text;
  }
  std::string text = decimal.negative ? "-" : "";
  text += decimal.digits[0];
  if (decimal.digits.size() > 1) text.append(".").append(decimal.digits, 1);
  // The exponent gets at least two digits: 0.00000015 is written 1.5e-07.
  const int exponent = std::abs(decimal.exponent);
  text += decimal.exponent < 0 ? "e-" : "e+";
  return text.append(exponent < 10 ? "0" : "").append(std::to_string(exponent));
}

std::string plain_number_text(double value) {
  return std::isfinite(value) ? positional(shortest_decimal(value)) : non_finite_text(value);
}

std::string fixed_text(double value, int decimals) {
  if (!std::isfinite(value)) return non_finite_text(value);
  // The largest double has 309 digits before the point, so with sign and point up to 201 decimals
  // fit.
  std::array<char, 512> buffer{};
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::fixed, decimals);
  return {buffer.data(), result.ptr};
}

std::string grouped_text(long long value) {
  std::string text = std::to_string(value);
  const std::size_t first_digit = value < 0 ? 1 : 0;
  // Goes from the right, so an insertion doesn't shift the places still to come: 1234567 gets
  // commas at 4 and 1. Counting from first_digit keeps "-123456" from becoming "-,123,456".
  for (std::size_t at = text.size(); at > first_digit + 3;) text.insert(at -= 3, 1, ',');
  return text;
}

double round_to(double value, int decimals) {
  const double scale = std::pow(10.0, decimals);
  const double scaled = value * scale;
  // If the product overflows, the value comes back unrounded instead of as infinity.
  return std::isfinite(scaled) ? std::round(scaled) / scale : value;
}

// Thanks to floor, `rest` is never negative: -2.5 gives down -3 and rest 0.5, and as -3 is odd the
// result is -2.
double round_half_even(double value) {
  const double down = std::floor(value);
  const double rest = value - down;
  if (rest != 0.5) return std::round(value);
  return std::fmod(down, 2.0) == 0 ? down : down + 1;
}

std::optional<double> parse_number(std::string_view text, bool allow_plus) {
  if (!allow_plus && text.starts_with('+')) return std::nullopt;
  const std::optional<double> value = parse_decimal(text);
  // Turns the infinity that parse_decimal gives for too large a number into nothing.
  return value && std::isfinite(*value) ? value : std::nullopt;
}

std::optional<double> parse_float(std::string_view text) {
  const bool negative = text.starts_with('-');
  const std::string_view word = negative || text.starts_with('+') ? text.substr(1) : text;
  for (const char* name : {"inf", "infinity", "nan"}) {
    if (!ascii_iequals(word, name)) continue;
    const double value = *name == 'n' ? std::numeric_limits<double>::quiet_NaN() : HUGE_VAL;
    return negative ? -value : value;
  }
  // Gets the text with its sign; "+-inf" matches no name above and fails there.
  return parse_decimal(text);
}

std::optional<long long> parse_integer(std::string_view text) {
  long long value = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  if (text.empty() || result.ec != std::errc() || result.ptr != text.data() + text.size()) return std::nullopt;
  return value;
}
