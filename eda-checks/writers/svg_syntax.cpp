/*
 * Reads the small languages inside SVG attributes: numbers, lengths, lists of points and lists of
 * transforms. SvgScanner steps through the text, and the functions at the end build on it, each
 * skipping leading space first. Where a number ends is decided by number_length alone, because SVG
 * lets numbers follow each other without a separator. Transforms are matrices in which x becomes a
 * * x + c * y + e and y becomes b * x + d * y + f.
 */
#include "eda-checks/writers/svg_syntax.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/base/numbers.h"

namespace eda {
namespace {

bool is_space(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == '\f'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

std::size_t digits_at(std::string_view text, std::size_t at) {
  std::size_t end = at;
  while (end < text.size() && is_digit(text[end])) ++end;
  return end - at;
}

/// The length of the number at the start of `text`; 0 when there is none.
std::size_t number_length(std::string_view text) {
  std::size_t at = text.starts_with('-') || text.starts_with('+') ? 1 : 0;
  const std::size_t whole = digits_at(text, at);
  at += whole;
  std::size_t decimals = 0;
  // A second point begins a new number: "1.5.5" has length 3 here and leaves ".5" for the next
  // call. "5." and ".5" both count as numbers, a lone "." doesn't.
  if (at < text.size() && text[at] == '.') {
    decimals = digits_at(text, at + 1);
    if (whole + decimals > 0) at += 1 + decimals;
  }
  if (whole + decimals == 0) return 0;
  if (at < text.size() && (text[at] == 'e' || text[at] == 'E')) {
    const std::size_t sign = at + 1 < text.size() && (text[at + 1] == '-' || text[at + 1] == '+') ? 1 : 0;
    const std::size_t exponent = digits_at(text, at + 1 + sign);
    if (exponent > 0) at += 1 + sign + exponent;  // else it begins a unit, such as em
  }
  return at;
}

// Nothing for an unknown name or a wrong count of numbers, which svg_transform reports as a fault.
std::optional<SvgTransform> transform_of(std::string_view name, const std::vector<double>& n) {
  const auto turn = [](double degrees) {
    const double c = std::cos(radians(degrees)), s = std::sin(radians(degrees));
    return SvgTransform{c, s, -s, c, 0, 0};
  };
  if (name == "matrix" && n.size() == 6) return SvgTransform{n[0], n[1], n[2], n[3], n[4], n[5]};
  if (name == "translate" && (n.size() == 1 || n.size() == 2))
    return SvgTransform{1, 0, 0, 1, n[0], n.size() == 2 ? n[1] : 0};
  // With one number, n.back() is that same number, so scale(2) stretches both axes.
  if (name == "scale" && (n.size() == 1 || n.size() == 2)) return SvgTransform{n[0], 0, 0, n.back(), 0, 0};
  if (name == "rotate" && n.size() == 1) return turn(n[0]);
  // Read from the right: the given point is moved to the origin, the turn made and the point moved
  // back, so it stays where it is.
  if (name == "rotate" && n.size() == 3)
    return SvgTransform{1, 0, 0, 1, n[1], n[2]} * turn(n[0]) * SvgTransform{1, 0, 0, 1, -n[1], -n[2]};
  if (name == "skewX" && n.size() == 1) return SvgTransform{1, 0, std::tan(radians(n[0])), 1, 0, 0};
  if (name == "skewY" && n.size() == 1) return SvgTransform{1, std::tan(radians(n[0])), 0, 1, 0, 0};
  return std::nullopt;
}

}  // namespace

void SvgScanner::skip_space() {
  while (is_space(peek())) ++at_;
}

// Takes one comma at most, so "1,,2" stops at the second.
void SvgScanner::skip_separator() {
  skip_space();
  if (peek() != ',') return;
  ++at_;
  skip_space();
}

std::optional<double> SvgScanner::number() {
  const std::size_t length = number_length(rest());
  if (length == 0) return std::nullopt;
  // Cut to the number's length, so parse_float doesn't see a unit or the next number behind it.
  const auto value = parse_float(rest().substr(0, length));
  at_ += length;
  return value;
}

std::optional<bool> SvgScanner::flag() {
  if (peek() != '0' && peek() != '1') return std::nullopt;
  return text_[at_++] == '1';
}

std::string_view SvgScanner::word() {
  const std::size_t begin = at_;
  while (is_letter(peek())) ++at_;
  return text_.substr(begin, at_ - begin);
}

std::optional<SvgLength> svg_length(std::string_view text) {
  static constexpr std::string_view kUnits[] = {"", "%", "em", "ex", "px", "in", "cm", "mm", "pt", "pc"};
  SvgScanner scanner(text);
  scanner.skip_space();
  const auto number = scanner.number();
  // All that is left must be a unit, so "10mm" is a length and "10mmx" is not.
  if (!number || std::find(std::begin(kUnits), std::end(kUnits), scanner.rest()) == std::end(kUnits))
    return std::nullopt;
  return SvgLength{*number, scanner.rest()};
}

Ring svg_points(std::string_view text) {
  Ring points;
  SvgScanner scanner(text);
  scanner.skip_space();
  // Ends quietly at the first thing that is no number, and a last x without its y is dropped: "0 0
  // 5 5 9" gives two points.
  while (const auto x = scanner.number()) {
    scanner.skip_separator();
    const auto y = scanner.number();
    if (!y) break;
    points.push_back({*x, *y});
    scanner.skip_separator();
  }
  return points;
}

// The product applies `inner` first, then this one.
SvgTransform SvgTransform::operator*(const SvgTransform& inner) const {
  return {a * inner.a + c * inner.b, b * inner.a + d * inner.b,     a * inner.c + c * inner.d,
          b * inner.c + d * inner.d, a * inner.e + c * inner.f + e, b * inner.e + d * inner.f + f};
}

// The root of the factor by which areas grow, a middle value when the axes differ: scale(2, 8)
// gives 4, and a pure rotation 1.
double SvgTransform::scale() const { return std::sqrt(std::abs(a * d - b * c)); }

// Text without any transform is no fault and gives the unchanged starting value.
std::optional<SvgTransform> svg_transform(std::string_view text, std::string& problem) {
  SvgTransform all;
  SvgScanner scanner(text);
  scanner.skip_space();
  while (!scanner.at_end()) {
    const std::size_t begin = scanner.position();
    const std::string_view name = scanner.word();
    scanner.skip_space();
    std::vector<double> numbers;
    const bool opened = scanner.peek() == '(';
    if (opened) {
      scanner.advance();
      scanner.skip_space();
      while (const auto number = scanner.number()) {
        numbers.push_back(*number);
        scanner.skip_separator();
      }
    }
    const auto next = transform_of(name, numbers);
    // One test for a missing bracket on either side, something other than a number between them,
    // and a name or count that transform_of rejects.
    if (!opened || scanner.peek() != ')' || !next) {
      problem = "no transform at character " + std::to_string(begin + 1);
      return std::nullopt;
    }
    scanner.advance();
    scanner.skip_separator();
    // Later entries go on the right and act on a point first: "translate(10) scale(2)" takes x = 3
    // to 6 and then to 16.
    all = all * *next;
  }
  return all;
}

}  // namespace eda
