/*
 * Turns the body records of the input into part bodies and tells how two of them lie to each
 * other, in plan and in height. Two bodies that are just boxes are compared by their coordinates;
 * as soon as one has corners, both become rings and are projected on the normals of their edges.
 * Plan and height are separate questions, so a collision in space needs a yes to both.
 */
#include "eda-checks/base/bodies.h"

#include <utility>

#include "eda-checks/base/records.h"

namespace eda {
namespace {

/// Four drawn corners, or those of a turned rectangle; none when the record gives neither.
Ring read_corners(const Json& record) {
  if (record["corners"].items().size() == 4) return json_point_list(record["corners"]);
  if (!record["cx"].is_number() || !record["w"].is_number() || !record["h"].is_number()) return {};
  return turned_rect({record["cx"].as_double(), record["cy"].as_double()}, record["w"].as_double(),
                     record["h"].as_double(), record["rotation"].as_double());
}

Box read_box(const Json& record) {
  const Point a{record["x0"].as_double(), record["y0"].as_double()};
  const Point b{record["x1"].as_double(), record["y1"].as_double()};
  // Widening a box of no size at the first corner puts the coordinates in order: x0 = 5 and x1 = 2
  // give a box from 2 to 5.
  return joined(Box{a.x, a.y, a.x, a.y}, b);
}

Ring footprint(const PartBody& body) { return body.corners.empty() ? box_ring(body.box) : body.corners; }

std::pair<double, double> span_along(const Ring& ring, Point axis) {
  double least = kFarAway, most = -kFarAway;
  for (const Point p : ring) {
    least = min_number(least, p.x * axis.x + p.y * axis.y);
    most = max_number(most, p.x * axis.x + p.y * axis.y);
  }
  return {least, most};
}

/// The widest gap between the rings along a normal of one of the edges of `edges_of`.
double separation(const Ring& edges_of, const Ring& a, const Ring& b) {
  double widest = -kFarAway;
  for (const auto& [from, to] : ring_sides(edges_of)) {
    const double length = distance(from, to);
    if (length < 1e-12) continue;
    const Point axis{(from.y - to.y) / length, (to.x - from.x) / length};
    const auto [a0, a1] = span_along(a, axis);
    const auto [b0, b1] = span_along(b, axis);
    // Below 0 when the spans overlap: 0 to 4 and 3 to 5 give max(3 - 4, 0 - 5) = -1, while 0 to 2
    // and 3 to 5 give 1.
    widest = max_number(widest, max_number(b0 - a1, a0 - b1));
  }
  return widest;
}

PlanRelation relation_of_boxes(const Box& a, const Box& b) {
  const double gap_x = max_number(b.x0 - a.x1, a.x0 - b.x1);
  const double gap_y = max_number(b.y0 - a.y1, a.y0 - b.y1);
  // The shallower direction counts as the depth: gaps of -3 and -1 give 1. Boxes that only touch
  // have a gap of 0 and do not overlap.
  if (gap_x < 0 && gap_y < 0) return {true, -max_number(gap_x, gap_y)};
  return {false, rect_gap(a, b)};
}

}  // namespace

std::optional<std::vector<PartBody>> read_bodies(const CheckInput& input) {
  const Json& companion = engine_companion(input, "bodies");
  const Json* inner = companion.find("bodies");
  const Json& records = inner ? *inner : companion;
  if (!records.is_array()) return std::nullopt;
  std::vector<PartBody> bodies;
  bodies.reserve(records.size());
  for (const Json& record : records.items()) {
    if (record["ref"].as_text().empty()) continue;
    PartBody body{.ref = record["ref"].as_text(),
                  .corners = read_corners(record),
                  .z0 = record["z0"].as_double(),
                  .z1 = record["z1"].as_double(),
                  .bottom = record["side"].as_text() == "bottom",
                  .past_far_side = record["leadsPastFarSideMm"].as_double()};
    body.box = body.corners.empty() ? read_box(record) : ring_bounds(body.corners);
    bodies.push_back(std::move(body));
  }
  return bodies;
}

PlanRelation body_plan_relation(const PartBody& a, const PartBody& b) {
  if (a.corners.empty() && b.corners.empty()) return relation_of_boxes(a.box, b.box);
  const Ring ring_a = footprint(a), ring_b = footprint(b);
  // The normal that separates two convex rings may belong to either of them, so the edges of both
  // are tried.
  const double widest = max_number(separation(ring_a, ring_a, ring_b), separation(ring_b, ring_a, ring_b));
  if (widest < 0) return {true, -widest};
  // The widest gap can be less than the distance: upright squares 3 apart in x and 4 in y have a
  // gap of 4 but lie 5 apart. Separate convex rings are nearest at a corner of one of them, so
  // measuring from the corners is enough.
  double least = kFarAway;
  for (const Point p : ring_a) least = min_number(least, ring_distance(p, ring_b));
  for (const Point p : ring_b) least = min_number(least, ring_distance(p, ring_a));
  return {false, least};
}

bool heights_overlap(const PartBody& a, const PartBody& b) { return min_number(a.z1, b.z1) > max_number(a.z0, b.z0); }

}  // namespace eda
