// Plane geometry that every check shares: millimetres, and degrees counter-clockwise.
//
// All functions take any numbers, NaN included, and come to an end.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
#include <utility>
#include <vector>

namespace eda {

inline constexpr double kFarAway = std::numeric_limits<double>::max();

/// A gap that is this much too small counts as kept: decimal coordinates are never exact.
inline constexpr double kGapTolerance = 1e-9;  // mm

struct Point {
  double x = 0, y = 0;
};

/// A closed line: the last point joins the first.
using Ring = std::vector<Point>;

/// x0 <= x1 and y0 <= y1.
struct Box {
  double x0 = 0, y0 = 0, x1 = 0, y1 = 0;

  double width() const { return x1 - x0; }
  double height() const { return y1 - y0; }
  Point center() const { return {(x0 + x1) / 2, (y0 + y1) / 2}; }
  Box grown(double by) const { return {x0 - by, y0 - by, x1 + by, y1 + by}; }
};

/// Joining another box to it gives that box.
inline constexpr Box kNoBox{kFarAway, kFarAway, -kFarAway, -kFarAway};

/// The smaller and the larger; a NaN never wins against a number.
inline double min_number(double a, double b) { return b < a || std::isnan(a) ? b : a; }
inline double max_number(double a, double b) { return b > a || std::isnan(a) ? b : a; }

/// To the nearest 0.001 mm, halves away from zero: how answers give lengths.
double round_mm(double value);
double radians(double degrees);

double distance(Point a, Point b);
double point_segment_distance(Point p, Point a, Point b);
/// 0 when the segments a-b and c-d cross.
double segment_distance(Point a, Point b, Point c, Point d);
/// Both ends and points between them, at most `step` apart.
std::vector<Point> points_between(Point a, Point b, double step);
Point circle_point(Point center, double radius, double degrees);
/// Turned about the origin.
Point turned(Point p, double degrees);
/// The same direction from 0 up to, not including, 360 degrees.
double within_turn(double degrees);
/// Whether a turn by so many degrees swaps width and height. One degree off doesn't matter.
bool is_quarter_turn(double degrees);

Box joined(const Box& a, const Box& b);
Box joined(const Box& box, Point p);
/// Boxes that only touch do not overlap.
bool rects_overlap(const Box& a, const Box& b);
/// 0 when they touch or overlap.
double rect_gap(const Box& a, const Box& b);
Box segment_box(Point a, Point b);
Box ring_bounds(const Ring& ring);
/// The lines from each point to the next, as pairs of points. A ring has one more.
inline auto line_pieces(const std::vector<Point>& line) {
  return std::views::iota(std::size_t{1}, std::max<std::size_t>(line.size(), 1)) |
         std::views::transform([&line](std::size_t i) { return std::pair(line[i - 1], line[i]); });
}
inline auto ring_sides(const Ring& ring) {
  return std::views::iota(std::size_t{0}, ring.size()) | std::views::transform([&ring](std::size_t i) {
           return std::pair(ring[i], ring[i + 1 < ring.size() ? i + 1 : 0]);
         });
}
void line_pieces(std::vector<Point>&&) = delete;  // they only look at it
void ring_sides(Ring&&) = delete;
/// Above 0 when the ring runs counter-clockwise.
double signed_area(const Ring& ring);
/// The corners, counter-clockwise from the lower left one.
Ring box_ring(const Box& box);
/// Those of a width x height rectangle turned about its centre, and their bounds.
Ring turned_rect(Point center, double width, double height, double degrees);
Box turned_rect_bounds(Point center, double width, double height, double degrees);

/// Even-odd rule. A point on the line itself may come out either way.
bool point_in_polygon(Point p, const Ring& ring);
/// From p to the nearest point of the line itself, inside and outside alike.
double ring_distance(Point p, const Ring& ring);

/// The way out of a box through its nearest side.
struct Escape {
  double dx, dy;
  const char* side;  // "left", "right", "bottom" or "top"
};
/// On equal distances the earlier of left, right, bottom and top.
Escape escape_side(const Box& box, Point p);

/// A piece of copper: a polygon, or everything within `half_width` of the
/// segment a-b (a disc when a = b).
struct CopperShape {
  bool is_polygon = false;
  Ring ring;
  Point a, b;
  double half_width = 0;

  static CopperShape stadium(Point a, Point b, double half_width) { return {false, {}, a, b, half_width}; }
  static CopperShape disc(Point center, double radius) { return stadium(center, center, radius); }
  static CopperShape polygon(Ring ring) { return {true, std::move(ring), {}, {}, 0}; }
};

Box shape_bbox(const CopperShape& shape);
/// From the copper to the segment p-q; negative where a stadium overlaps it.
double probe_segment_distance(const CopperShape& shape, Point p, Point q);
/// The clear gap between two pieces of copper, 0 when they touch. It is never
/// below `rect_gap` of their bounds, so ask that first in a loop.
double shape_gap(const CopperShape& probe, const CopperShape& shape);

}  // namespace eda
