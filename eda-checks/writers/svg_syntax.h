// What SVG attributes hold: numbers, lengths, point lists and transforms.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "eda-checks/base/geometry.h"

namespace eda {

/// Reads an attribute from left to right.
class SvgScanner {
 public:
  explicit SvgScanner(std::string_view text) : text_(text) {}

  bool at_end() const { return at_ == text_.size(); }
  /// The next character, 0 at the end.
  char peek() const { return at_end() ? '\0' : text_[at_]; }
  void advance(std::size_t count = 1) { at_ += count; }
  std::size_t position() const { return at_; }
  std::string_view rest() const { return text_.substr(at_); }

  void skip_space();
  /// White space with at most one comma in it.
  void skip_separator();
  std::optional<double> number();
  /// 0 or 1, which may stand right before the next number.
  std::optional<bool> flag();
  std::string_view word();

 private:
  std::string_view text_;
  std::size_t at_ = 0;
};

struct SvgLength {
  double number = 0;
  std::string_view unit;
};
/// Nothing when the text is no length from its first to its last character.
std::optional<SvgLength> svg_length(std::string_view text);

/// Pairs of numbers, up to the first text that is none.
Ring svg_points(std::string_view text);

/// Maps (x, y) to (a x + c y + e, b x + d y + f).
struct SvgTransform {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

  Point apply(Point p) const { return {a * p.x + c * p.y + e, b * p.x + d * p.y + f}; }
  /// `inner` applies first.
  SvgTransform operator*(const SvgTransform& inner) const;
  /// How much longer lines get on average.
  double scale() const;
};
/// Nothing, and the fault in `problem`, when the text is no transform list.
std::optional<SvgTransform> svg_transform(std::string_view text, std::string& problem);

}  // namespace eda
