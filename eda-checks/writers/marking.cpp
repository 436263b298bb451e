/*
 * Lays out lines of text on the top of a package body and turns the strokes of its characters into
 * thin columns. One character height, the largest that fits the top's width and depth up to a
 * limit, scales the rest: widths, advances, line pitch and, down to a minimum, the strokes.
 * Baselines run from the first line down, and each line is centred by itself.
 */
#include "eda-checks/writers/marking.h"

#include <algorithm>

#include "core/base/text.h"

namespace eda {
namespace {

// In character heights.
constexpr double kCharacterWidth = 0.6, kAdvance = 0.85, kLinePitch = 1.5, kStrokeWidth = 0.12;
constexpr double kLargestHeightMm = 1.5, kThinnestStrokeMm = 0.03;
constexpr double kRaisedMm = 0.03, kEngravedMm = 0.005;

/// The room that lines take: the gap after the last character or line doesn't count.
double width_of(std::size_t characters) {
  // 3 characters take 3 * 0.85 - 0.25 = 2.3 heights. None gives -0.25, which a caller that divides
  // has to allow for.
  return static_cast<double>(characters) * kAdvance - (kAdvance - kCharacterWidth);
}
double height_of(std::size_t lines) { return static_cast<double>(lines) * kLinePitch - (kLinePitch - 1); }

/// A bar along a-b that reaches half its width past both ends, so that strokes meet without a notch.
Ring bar(Point a, Point b, double width) {
  const double size = std::max(distance(a, b), 1e-9), half = width / 2;
  // The second vector is the first turned to the right, so the four corners run counter-clockwise.
  const Point along{(b.x - a.x) / size * half, (b.y - a.y) / size * half}, across{along.y, -along.x};
  return {{a.x - along.x + across.x, a.y - along.y + across.y},
          {b.x + along.x + across.x, b.y + along.y + across.y},
          {b.x + along.x - across.x, b.y + along.y - across.y},
          {a.x - along.x - across.x, a.y - along.y - across.y}};
}

}  // namespace

Marking body_marking_strokes(std::string_view text, bool engraved, const BodySolid& carrier) {
  std::vector<std::u32string> lines;
  std::size_t longest = 0;
  for (const std::string& line : split(text, "\n")) {
    lines.push_back(code_points(line));
    longest = std::max(longest, lines.back().size());
  }
  const BodyBox top = body_bbox(carrier);
  // The lower bound keeps empty lines from giving a negative width. "ABC" on a top 4 wide and 3
  // deep gives min(3.4 / 2.3, 2.4, 1.5), about 1.48.
  const double height = std::min({(top.x1 - top.x0) * 0.85 / std::max(width_of(longest), kCharacterWidth),
                                  (top.y1 - top.y0) * 0.8 / height_of(lines.size()), kLargestHeightMm});
  const double stroke_width = std::max(kStrokeWidth * height, kThinnestStrokeMm);
  const double end_level = top.z1 + (engraved ? kEngravedMm : kRaisedMm);

  Marking marking;
  // Half the block above the middle, then one height down. Two lines of height 1 take 2.5, so
  // their baselines are 0.25 above and 1.25 below the middle.
  double baseline = (top.y0 + top.y1) / 2 + height_of(lines.size()) * height / 2 - height;
  for (const std::u32string& line : lines) {
    double x = (top.x0 + top.x1) / 2 - width_of(line.size()) * height / 2;
    for (const char32_t character : line) {
      const bool small = character >= 'a' && character <= 'z';
      const auto place = [&](double u, double v) {
        return Point{x + u * kCharacterWidth * height, baseline + v * height / 2};
      };
      if (const auto* strokes = marking_font(small ? character - 'a' + 'A' : character)) {
        for (const auto& [x0, y0, x1, y1] : *strokes) {
          const Ring stroke = bar(place(x0, y0), place(x1, y1), stroke_width);
          marking.strokes.push_back(body_column(stroke, top.z1, end_level, BodyMaterial::marking));
        }
      } else {
        append_utf8(marking.not_drawn, character);
      }
      // A character that the font lacks still takes its room.
      x += kAdvance * height;
    }
    baseline -= kLinePitch * height;
  }
  return marking;
}

}  // namespace eda
