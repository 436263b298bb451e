// Shapes of an SVG document become rings; curves become short lines.

#include "eda-checks/writers/svg_shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "eda-checks/writers/svg_path.h"
#include "eda-checks/writers/svg_syntax.h"

namespace eda {
namespace {

// NaN is caught first because its conversion to int is undefined; infinity is simply clamped to
// `most`.
int steps_within(double steps, int least, int most) {
  if (std::isnan(steps)) return least;
  return static_cast<int>(std::clamp(std::ceil(steps), static_cast<double>(least), static_cast<double>(most)));
}

/// The curve without its first point.
void flatten_cubic(Ring& ring, Point p0, Point p1, Point p2, Point p3, double tolerance) {
  const double size = distance(p0, p1) + distance(p1, p2) + distance(p2, p3);
  // The error of chords falls with the square of their number, hence the root. A control polygon
  // 100 long with tolerance 0.01 gives 100 steps.
  const int steps = steps_within(std::sqrt(std::max(size, 1e-9) / tolerance), 2, 200);
  // Begins at 1 since the ring already holds p0. At the last step t is exactly 1, so the curve
  // ends on p3 itself.
  for (int i = 1; i <= steps; ++i) {
    const double t = static_cast<double>(i) / steps, s = 1 - t;
    const double w0 = s * s * s, w1 = 3 * s * s * t, w2 = 3 * s * t * t, w3 = t * t * t;
    ring.push_back({p0.x * w0 + p1.x * w1 + p2.x * w2 + p3.x * w3, p0.y * w0 + p1.y * w1 + p2.y * w2 + p3.y * w3});
  }
}

/// Stops once there are too many points.
std::vector<Ring> path_rings(const std::vector<SvgSegment>& segments, double tolerance) {
  std::vector<Ring> rings;
  Ring ring;
  std::size_t points = 0;
  // Ends the current ring, whether by a close, a new move or the end of the path: a fill closes
  // open subpaths too. The clear() is needed even after the move, which leaves the vector's
  // content unspecified.
  const auto finish = [&] {
    points += ring.size();
    if (ring.size() > 2) rings.push_back(std::move(ring));
    ring.clear();
  };
  for (const SvgSegment& segment : segments) {
    // Tested before each segment, so the limit is passed by at most one curve's 200 points.
    if (points + ring.size() > kMostSvgPoints) break;
    switch (segment.kind) {
      case SvgSegment::move:
        finish();
        ring.push_back(segment.to);
        break;
      case SvgSegment::line: ring.push_back(segment.to); break;
      case SvgSegment::cubic:
        // Relies on the ring having a point, which holds as svg_path_segments puts a move at the
        // start and after each close that more drawing follows.
        flatten_cubic(ring, ring.back(), segment.control1, segment.control2, segment.to, tolerance);
        break;
      case SvgSegment::close: finish(); break;
    }
  }
  finish();
  return rings;
}

/// The attribute without its unit; 0 when it is missing or no length.
double svg_length_attr(const SvgElement& element, std::string_view name) {
  const std::string* text = element.attribute(name);
  const auto length = text ? svg_length(*text) : std::nullopt;
  return length ? length->number : 0;
}

Ring ellipse_points(Point center, double rx, double ry, double tolerance) {
  // About the circumference divided by a chord length taken from the tolerance. Radii of 10 with
  // tolerance 0.01 give 62.8 / 0.283, rounded up to 223 points.
  const double steps = std::numbers::pi * (rx + ry) / std::max(std::sqrt(8 * tolerance), 1e-6);
  const int count = steps_within(steps, 16, 360);
  Ring ring;
  for (int i = 0; i < count; ++i) {
    const double angle = 2 * std::numbers::pi * i / count;
    ring.push_back({center.x + rx * std::cos(angle), center.y + ry * std::sin(angle)});
  }
  return ring;
}

Ring rect_points(const SvgElement& element, double tolerance) {
  const auto length = [&](std::string_view name) { return svg_length_attr(element, name); };
  const double x = length("x"), y = length("y"), width = length("width"), height = length("height");
  double rx = length("rx"), ry = length("ry");
  if (rx <= 0 && ry <= 0) return {{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}};
  // A single given radius stands for both.
  if (rx <= 0) rx = ry;
  if (ry <= 0) ry = rx;
  // At most half the side, so that neighbouring corners don't overlap: a width of 10 turns an rx
  // of 8 into 5.
  rx = std::min(rx, width / 2);
  ry = std::min(ry, height / 2);
  const int steps = steps_within(std::sqrt(std::max(rx, ry) / tolerance), 3, 24);
  // Each corner's center and the angle its arc begins at, from top right to top left with y
  // downwards. The straight sides arise between the last point of one arc and the first of the
  // next.
  const std::pair<Point, double> corners[] = {{{x + width - rx, y + ry}, -90},
                                              {{x + width - rx, y + height - ry}, 0},
                                              {{x + rx, y + height - ry}, 90},
                                              {{x + rx, y + ry}, 180}};
  Ring ring;
  for (const auto& [center, start] : corners) {
    // Both ends of the arc are included, so a corner has steps + 1 points.
    for (int i = 0; i <= steps; ++i) {
      const double angle = radians(start + i * 90.0 / steps);
      ring.push_back({center.x + std::cos(angle) * rx, center.y + std::sin(angle) * ry});
    }
  }
  return ring;
}

}  // namespace

// The pointer leads into `attributes` and is valid only while that vector stays unchanged.
const std::string* SvgElement::attribute(std::string_view name) const {
  const auto found = std::ranges::find_if(attributes, [&](const auto& a) { return a.first == name; });
  return found == attributes.end() ? nullptr : &found->second;
}

// Any name not tested for is treated as an ellipse, so callers must pass only the six shapes;
// SvgWalk::visit sees to that.
std::optional<std::vector<Ring>> svg_shape_rings(const SvgElement& element, double tolerance, std::string& problem) {
  const auto length = [&](std::string_view name) { return svg_length_attr(element, name); };
  const auto text = [&](std::string_view name) {
    const std::string* value = element.attribute(name);
    return value ? std::string_view(*value) : std::string_view();
  };
  if (element.name == "path") {
    // A missing `d` reads as empty text, which gives no rings and no fault.
    const auto segments = svg_path_segments(text("d"), problem);
    if (!segments) return std::nullopt;
    return path_rings(*segments, tolerance);
  }
  if (element.name == "rect") return std::vector<Ring>{rect_points(element, tolerance)};
  // An open polyline fills like a polygon. The ring may have fewer than three points, which
  // add_shape leaves out.
  if (element.name == "polygon" || element.name == "polyline") return std::vector<Ring>{svg_points(text("points"))};
  const Point center{length("cx"), length("cy")};
  const bool circle = element.name == "circle";
  return std::vector<Ring>{ellipse_points(center, length(circle ? "r" : "rx"), length(circle ? "r" : "ry"), tolerance)};
}

}  // namespace eda
