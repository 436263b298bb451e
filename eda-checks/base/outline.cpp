/*
 * Turns the edges of the board's JSON into a ring of points, and answers what lies inside it and
 * how far it reaches. Arcs are stored counter-clockwise by angle, while the ring follows the
 * direction in which the edges are walked, so sampled arcs are reversed where the two disagree.
 * The bounding box needs no such order and takes the points as they come.
 */
#include "eda-checks/base/outline.h"

#include <algorithm>
#include <numbers>

#include "eda-checks/base/records.h"

namespace eda {
namespace {

struct Arc {
  Point center;
  double radius, from, sweep;  // degrees, counter-clockwise

  Point at(double degrees) const { return circle_point(center, radius, degrees); }
};

bool is_arc(const Json& edge) { return edge["kind"].as_text() == "arc"; }

Arc read_arc(const Json& edge) {
  return {json_xy(edge["center"]), edge["radius"].as_double(), edge["angle1"].as_double(), outline_arc_sweep(edge)};
}

void append_arc(const Json& edge, Ring& ring) {
  const Arc arc = read_arc(edge);
  // Steps of at most 2 degrees, and at least four: a quarter circle gets 45 steps and so 46
  // points, both ends included.
  const int steps = std::max(4, static_cast<int>(std::ceil(arc.sweep / 2)));
  const std::size_t first = ring.size();
  for (int i = 0; i <= steps; ++i) ring.push_back(arc.at(arc.from + i * arc.sweep / steps));
  // Only the points of this arc are turned round; those before it are already in walking order.
  if (outline_arc_is_clockwise(edge)) std::reverse(ring.begin() + static_cast<std::ptrdiff_t>(first), ring.end());
}

}  // namespace

double outline_arc_sweep(const Json& edge) {
  const double from = edge["angle1"].as_double(), to = edge["angle2"].as_double();
  // From 350 to 10 degrees is 10 + 360 - 350 = 20; equal angles give 360.
  const double sweep = to > from ? to - from : to + 360 - from;
  // No arc is longer than a circle; angles beyond reason must not cost samples.
  return std::isnan(sweep) ? 0 : std::clamp(sweep, -360.0, 360.0);
}

bool outline_arc_is_clockwise(const Json& edge) {
  // Without a start point the arc counts as counter-clockwise.
  if (edge["start"].size() < 2) return false;
  const Arc arc = read_arc(edge);
  const Point start = json_xy(edge["start"]);
  const double angle = std::atan2(start.y - arc.center.y, start.x - arc.center.x) * (180 / std::numbers::pi);
  double from_first = std::fmod(angle - arc.from, 360);
  // fmod keeps the sign of its first argument; this brings the angle into 0 to 360.
  if (from_first < 0) from_first += 360;
  // A degree of tolerance for rounded coordinates, less on arcs shorter than two.
  const double tolerance = std::min(1.0, std::abs(arc.sweep) / 2);
  // A start at the first angle means counter-clockwise. For an arc from 0 to 90 degrees that
  // starts at 90, the difference is 90, so it is clockwise.
  return from_first >= tolerance && from_first <= 360 - tolerance;
}

Ring board_outline_polygon(const Json& board) {
  Ring ring;
  for (const Json& edge : board["outlineEdges"].items()) {
    if (is_arc(edge)) {
      append_arc(edge, ring);
    } else {
      // The end is left out, as the next edge begins there; this relies on edges listed in walking
      // order.
      ring.push_back(json_xy(edge["start"]));
    }
  }
  return ring.empty() ? json_point_list(board["outline"]) : ring;
}

bool is_within_outline(Point p, const Ring& outline) {
  constexpr double kOnEdge = 0.01;  // mm: sampled arcs run beside the true edge
  return point_in_polygon(p, outline) || ring_distance(p, outline) < kOnEdge;
}

std::optional<Box> board_outline_bbox(const Json& board) {
  Ring points = json_point_list(board["outline"]);
  for (const Json& edge : board["outlineEdges"].items()) {
    if (!is_arc(edge)) continue;  // the ends of lines are in `outline`
    const Arc arc = read_arc(edge);
    for (int turned = 0; turned <= arc.sweep + 1e-9; turned += 2) points.push_back(arc.at(arc.from + turned));
  }
  if (points.empty()) return std::nullopt;
  return ring_bounds(points);
}

}  // namespace eda
