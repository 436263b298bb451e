/*
 * Computes distances, bounds and containment for points, segments, boxes, rings and pieces of
 * copper. The functions keep no state and build on each other: `shape_gap` asks
 * `probe_segment_distance`, which asks `segment_distance`, and that comes down to distances from a
 * point to a segment. Minima over the sides of a ring start at `kFarAway` and run through
 * `min_number`, so an empty ring is far away from everything and a NaN loses against a number.
 */
#include "eda-checks/base/geometry.h"

#include <algorithm>
#include <numbers>

namespace eda {

double round_mm(double value) {
  const double thousandths = value * 1000;
  // Infinities, NaN and values too large for the multiplication come back unchanged.
  return std::isfinite(thousandths) ? std::round(thousandths) / 1000 : value;
}

double radians(double degrees) { return degrees * (std::numbers::pi / 180); }

double distance(Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  return std::sqrt(dx * dx + dy * dy);
}

double point_segment_distance(Point p, Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  const double length2 = dx * dx + dy * dy;
  double t = 0;
  // Projects p onto the line and clamps to the segment. For p = (5, 4) and a segment from (0, 0)
  // to (2, 0), t = 10 / 4 = 2.5 becomes 1, and the distance to (2, 0) is 5. A segment without
  // length keeps t = 0, which avoids the division by 0 and measures to a.
  if (length2 > 0) t = std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / length2, 0.0, 1.0);
  return distance(p, {a.x + t * dx, a.y + t * dy});
}

namespace {

/// Above 0 on one side of the line a-b, below 0 on the other.
double side_of_line(Point p, Point a, Point b) { return (p.y - a.y) * (b.x - a.x) - (p.x - a.x) * (b.y - a.y); }

// The ends of each segment must lie strictly on opposite sides of the other one's line. A mere
// touch gives a product of 0 and counts as no crossing; the end distances in `segment_distance`
// find it.
bool segments_cross(Point a, Point b, Point c, Point d) {
  return side_of_line(c, a, b) * side_of_line(d, a, b) < 0 && side_of_line(a, c, d) * side_of_line(b, c, d) < 0;
}

}  // namespace

double segment_distance(Point a, Point b, Point c, Point d) {
  if (segments_cross(a, b, c, d)) return 0;
  // Segments that don't cross are nearest at an end of one of them, so four point distances are
  // enough.
  const double from_first = min_number(point_segment_distance(a, c, d), point_segment_distance(b, c, d));
  const double from_second = min_number(point_segment_distance(c, a, b), point_segment_distance(d, a, b));
  return min_number(from_first, from_second);
}

std::vector<Point> points_between(Point a, Point b, double step) {
  // The extra step keeps the spacing within `step`: 1 mm at 0.3 gives 3 + 1 steps, so five points
  // 0.25 apart.
  const int steps = static_cast<int>(std::min(distance(a, b), 1000.0) / step) + 1;  // no board is longer
  std::vector<Point> points;
  for (int i = 0; i <= steps; ++i) {
    const double part = static_cast<double>(i) / steps;
    points.push_back({a.x + part * (b.x - a.x), a.y + part * (b.y - a.y)});
  }
  return points;
}

Point circle_point(Point center, double radius, double degrees) {
  const double angle = radians(degrees);
  return {center.x + radius * std::cos(angle), center.y + radius * std::sin(angle)};
}

Point turned(Point p, double degrees) {
  const double c = std::cos(radians(degrees)), s = std::sin(radians(degrees));
  return {p.x * c - p.y * s, p.x * s + p.y * c};
}

double within_turn(double degrees) {
  // `fmod` keeps the sign of its input: -450 leaves -90, which becomes 270.
  const double rest = std::fmod(degrees, 360);
  return rest < 0 ? rest + 360 : rest;
}

// 270 and -90 both leave 90 in size, and 89.5 is near enough; 180 leaves 0 and fails.
bool is_quarter_turn(double degrees) { return std::abs(std::abs(std::fmod(degrees, 180)) - 90) < 1; }

Box joined(const Box& a, const Box& b) {
  return {min_number(a.x0, b.x0), min_number(a.y0, b.y0), max_number(a.x1, b.x1), max_number(a.y1, b.y1)};
}

Box joined(const Box& box, Point p) { return joined(box, Box{p.x, p.y, p.x, p.y}); }

bool rects_overlap(const Box& a, const Box& b) { return b.x1 > a.x0 && a.x1 > b.x0 && b.y1 > a.y0 && a.y1 > b.y0; }

// On an axis where the boxes overlap the gap is 0 and only the other axis counts. Gaps of 3 and 4
// give 5.
double rect_gap(const Box& a, const Box& b) {
  const double dx = std::max({a.x0 - b.x1, b.x0 - a.x1, 0.0});
  const double dy = std::max({a.y0 - b.y1, b.y0 - a.y1, 0.0});
  return std::sqrt(dx * dx + dy * dy);
}

Box segment_box(Point a, Point b) { return joined(Box{a.x, a.y, a.x, a.y}, b); }

Box ring_bounds(const Ring& ring) {
  Box box = kNoBox;
  for (const Point p : ring) box = joined(box, p);
  return box;
}

double signed_area(const Ring& ring) {
  double sum = 0;
  for (const auto& [a, b] : ring_sides(ring)) sum += a.x * b.y - b.x * a.y;
  return sum / 2;
}

Ring box_ring(const Box& box) { return {{box.x0, box.y0}, {box.x1, box.y0}, {box.x1, box.y1}, {box.x0, box.y1}}; }

Ring turned_rect(Point center, double width, double height, double degrees) {
  // The corners are turned while the centre is still the origin, the only pivot that `turned`
  // knows, and moved into place afterwards.
  Ring corners = box_ring({-width / 2, -height / 2, width / 2, height / 2});
  for (Point& corner : corners) {
    const Point from_center = turned(corner, degrees);
    corner = {center.x + from_center.x, center.y + from_center.y};
  }
  return corners;
}

// Needs no corners: 4 x 2 turned by 90 degrees gives half_x = 2 / 2 = 1 and half_y = 4 / 2 = 2.
Box turned_rect_bounds(Point center, double width, double height, double degrees) {
  const double c = std::abs(std::cos(radians(degrees))), s = std::abs(std::sin(radians(degrees)));
  const double half_x = (width * c + height * s) / 2;
  const double half_y = (width * s + height * c) / 2;
  return {center.x - half_x, center.y - half_y, center.x + half_x, center.y + half_y};
}

bool point_in_polygon(Point p, const Ring& ring) {
  bool inside = false;
  for (const auto& [a, b] : ring_sides(ring)) {
    // Counts the sides that a ray from p towards larger x crosses. As both ends are compared with
    // the same strict test, an outline that passes through the ray at a corner counts once there,
    // and a level side never gets to the division by b.y - a.y.
    if ((p.y < a.y) != (p.y < b.y) && p.x < (p.y - a.y) * (b.x - a.x) / (b.y - a.y) + a.x) inside = !inside;
  }
  return inside;
}

double ring_distance(Point p, const Ring& ring) {
  double least = kFarAway;
  for (const auto& [a, b] : ring_sides(ring)) least = min_number(least, point_segment_distance(p, a, b));
  return least;
}

Escape escape_side(const Box& box, Point p) {
  // For a point outside the box the distance to the side it has passed is negative and so wins.
  // `min_element` returns the first of equals, so the order of this table settles ties.
  const std::pair<double, Escape> ways[] = {
      {p.x - box.x0, {-1, 0, "left"}},
      {box.x1 - p.x, {1, 0, "right"}},
      {p.y - box.y0, {0, -1, "bottom"}},
      {box.y1 - p.y, {0, 1, "top"}},
  };
  const auto* nearest = std::min_element(std::begin(ways), std::end(ways),
                                         [](const auto& a, const auto& b) { return a.first < b.first; });
  return nearest->second;
}

Box shape_bbox(const CopperShape& shape) {
  if (shape.is_polygon) return ring_bounds(shape.ring);
  return segment_box(shape.a, shape.b).grown(shape.half_width);
}

double probe_segment_distance(const CopperShape& shape, Point p, Point q) {
  if (!shape.is_polygon) return segment_distance(p, q, shape.a, shape.b) - shape.half_width;
  // A segment wholly inside crosses no side; without this test it would get its distance to the
  // outline instead of 0.
  if (point_in_polygon(p, shape.ring) || point_in_polygon(q, shape.ring)) return 0;
  double least = kFarAway;
  for (const auto& [a, b] : ring_sides(shape.ring)) least = min_number(least, segment_distance(p, q, a, b));
  return least;
}

double shape_gap(const CopperShape& probe, const CopperShape& shape) {
  if (!shape.is_polygon) return max_number(probe_segment_distance(probe, shape.a, shape.b) - shape.half_width, 0);
  const bool has_start = !probe.is_polygon || !probe.ring.empty();
  // One point of the probe is enough here. A probe that is only partly inside meets a side, which
  // the loop finds as 0, and a shape that lies inside a polygon probe is found by the tests in
  // `probe_segment_distance`. The check before keeps `front()` away from an empty ring.
  if (has_start && point_in_polygon(probe.is_polygon ? probe.ring.front() : probe.a, shape.ring)) return 0;
  double least = kFarAway;
  for (const auto& [a, b] : ring_sides(shape.ring)) least = min_number(least, probe_segment_distance(probe, a, b));
  return max_number(least, 0);
}

}  // namespace eda
