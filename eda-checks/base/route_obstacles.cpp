/*
 * Breaks the board's copper into simple shapes, each with its net and layer, and tells how planned
 * copper lies to them. board_copper gathers the pieces of the kinds asked for; RouteObstacles
 * takes such a list and indexes its boxes. A query narrows by box first, then by layer, and the
 * clearance test then measures the exact distance. The pieces point back to the board's records,
 * so the board must outlive them.
 */
#include "eda-checks/base/route_obstacles.h"

#include <algorithm>
#include <numbers>

#include "eda-checks/base/design_rules.h"

namespace eda {
namespace {

CopperShape pad_obstacle_shape(const Pad& pad) {
  // The hole must exceed the longer side: a drill of 3 in a pad of 2 by 2.5 becomes a disc of
  // radius 1.5.
  if (pad.drill > max_number(pad.size_x, pad.size_y)) return CopperShape::disc(pad.at, pad.drill / 2);
  return pad_copper_shape(pad);
}

/// Degrees of an arc that one chord may span. A chord lies inside of its arc; on
/// a wide arc that would eat up the clearance.
double chord_degrees(double radius) {
  // A chord over the angle t leaves a gap of r * (1 - cos(t / 2)) to its arc; solved for t, radius
  // 1 gives about 5.1 degrees. Radius 0.1 would give 16 and is held to 10. Beyond a radius of
  // about 2.6 m the lower limit holds, and the gap grows past kGapToArcMm.
  constexpr double kMostDegrees = 10, kLeastDegrees = 0.1, kGapToArcMm = 0.001;
  // Keeps the argument of acos in its domain; written as a negation so that NaN leaves here too.
  if (!(radius > kGapToArcMm)) return kMostDegrees;
  const double degrees = 2 * std::acos(1 - kGapToArcMm / radius) * (180 / std::numbers::pi);
  return std::clamp(degrees, kLeastDegrees, kMostDegrees);
}

void add_arc(const Arc& arc, std::vector<RouteObstacle>& obstacles) {
  const std::vector<Point> points = arc_points(arc, chord_degrees(arc.radius));
  // All pieces of an arc share its record. Fewer than two points add nothing.
  for (std::size_t k = 1; k < points.size(); ++k) {
    obstacles.push_back(
        {RouteObstacle::kArc, &arc, arc.net, arc.layer, CopperShape::stadium(points[k - 1], points[k], arc.width / 2)});
  }
}

/// The area and, around it, the line that it is drawn with.
void add_drawn(const Polygon& polygon, std::vector<RouteObstacle>& obstacles) {
  const auto add = [&](CopperShape shape) {
    obstacles.push_back({RouteObstacle::kDrawn, &polygon, polygon.net, polygon.layer, std::move(shape)});
  };
  const Ring& ring = polygon.points;
  add(CopperShape::polygon(ring));
  // The index wraps round, so the last corner is joined to the first: four corners give the area
  // and four edges.
  for (std::size_t i = 0; i < ring.size(); ++i) {
    add(CopperShape::stadium(ring[i], ring[(i + 1) % ring.size()], polygon.number("width") / 2));
  }
}

/// Where the rules make a ring on an inner layer wider than `outer_size`.
void add_inner_rings(const BoardModel& board, RouteObstacle ring, Point center, double outer_size,
                     std::vector<RouteObstacle>& obstacles) {
  // `ring` is a copy on purpose: callers pass `obstacles.back()`, and a reference to that would
  // dangle once push_back reallocates. The copy keeps kind, record and net, while layer and shape
  // are set anew for each ring.
  for (const auto& [layer, size] : (*ring.record->json)["innerSizes"].members()) {
    if (!(size.as_double() > outer_size)) continue;
    // A layer that nothing is drawn on yet has no number.
    ring.layer = board.layers.find(layer) > 0 ? board.layers.find(layer) : kEveryLayer;
    ring.shape = CopperShape::disc(center, size.as_double() / 2);
    obstacles.push_back(ring);
  }
}

/// A hatched pour comes as lines on the empty net; what somebody drew says that it is copper.
bool is_hatching(const BoardRecord& line) { return (*line.json)["net"] == Json("") && line.text("kind") != "copper"; }

void add_kind(const BoardModel& board, RouteObstacle::Kind kind, std::vector<RouteObstacle>& obstacles) {
  switch (kind) {
    case RouteObstacle::kPad:
      for (const Pad& pad : board.pads) {
        const NameId layer = is_through_pad(pad) ? kEveryLayer : pad.layer;
        obstacles.push_back({kind, &pad, pad.net, layer, pad_obstacle_shape(pad)});
        // Measured against the shorter side, since a wider disc sticks out there: on a pad of 1 by
        // 2, an inner ring of 1.5 counts.
        add_inner_rings(board, obstacles.back(), hole_center(pad), min_number(pad.size_x, pad.size_y), obstacles);
      }
      for (const Pad& hole : board.part_holes) {
        obstacles.push_back({kind, &hole, hole.net, kEveryLayer, pad_obstacle_shape(hole)});
      }
      break;
    case RouteObstacle::kTrack:
      for (const Track& track : board.tracks) {
        if (is_hatching(track)) continue;
        const CopperShape shape = CopperShape::stadium(track.start, track.end, track.width / 2);
        obstacles.push_back({kind, &track, track.net, track.layer, shape});
      }
      break;
    case RouteObstacle::kArc:
      for (const Arc& arc : board.arcs) {
        if (!is_hatching(arc)) add_arc(arc, obstacles);
      }
      break;
    case RouteObstacle::kVia:
      for (const Via& via : board.vias) {
        obstacles.push_back({kind, &via, via.net, kEveryLayer, CopperShape::disc(via.at, via.size / 2)});
        add_inner_rings(board, obstacles.back(), via.at, via.size, obstacles);
      }
      break;
    case RouteObstacle::kDrawn:
      for (const Polygon& polygon : board.polygons) {
        if (!is_pour(polygon)) add_drawn(polygon, obstacles);
      }
      for (const Polygon& text : board.copper_texts) add_drawn(text, obstacles);
      break;
  }
}

// Box i belongs to obstacle i. The queries use the index's numbers as positions in the list, so
// its order must not change afterwards.
BoxIndex index_of(const std::vector<RouteObstacle>& obstacles) {
  std::vector<Box> boxes;
  boxes.reserve(obstacles.size());
  for (const RouteObstacle& obstacle : obstacles) boxes.push_back(shape_bbox(obstacle.shape));
  return BoxIndex(std::move(boxes));
}

// Works both ways: copper through the whole board meets any layer, and a query for kEveryLayer
// meets any copper.
bool is_on(const RouteObstacle& obstacle, NameId layer) {
  return obstacle.layer == layer || obstacle.layer == kEveryLayer || layer == kEveryLayer;
}

}  // namespace

double planned_clearance(const CheckInput& input, double fallback) {
  const double asked = max_number(number_arg(input.args(), "clearanceMm"), number_arg(input.args(), "clearance"));
  // The fallback stands in for missing rules only: with rules of 0.15, a fallback of 0.2 and 0.1
  // asked, the result is 0.15.
  return max_number(asked, rules_clearance_mm(engine_rules(input)).value_or(fallback));
}

std::vector<RouteObstacle> board_copper(const BoardModel& board, const std::vector<RouteObstacle::Kind>& kinds) {
  std::vector<RouteObstacle> obstacles;
  for (const RouteObstacle::Kind kind : kinds) add_kind(board, kind, obstacles);
  return obstacles;
}

std::string obstacle_label(const BoardModel& board, const RouteObstacle& obstacle) {
  // The cast holds because add_kind makes kPad pieces from Pad records only, those of `part_holes`
  // included.
  if (obstacle.kind == RouteObstacle::kPad) return pad_label(board, static_cast<const Pad&>(*obstacle.record));
  if (obstacle.kind == RouteObstacle::kVia) return "via";
  return obstacle.kind == RouteObstacle::kDrawn ? "copper" : "track";
}

// `index_` is built from the member, not from the moved argument, so `obstacles_` must stay
// declared before it.
RouteObstacles::RouteObstacles(std::vector<RouteObstacle> obstacles)
    : obstacles_(std::move(obstacles)), index_(index_of(obstacles_)) {}

bool RouteObstacles::segment_clear_of_copper(NameId layer, Point a, Point b, double distance) const {
  // Growing the box by the distance keeps any piece that is too close among the candidates. Nets
  // are not compared, so copper of the segment's own net blocks it as well.
  return !index_.any_near(segment_box(a, b).grown(max_number(distance, 0)), [&](int i) {
    const RouteObstacle& obstacle = obstacles_[static_cast<std::size_t>(i)];
    return is_on(obstacle, layer) && probe_segment_distance(obstacle.shape, a, b) < distance - kGapTolerance;
  });
}

std::vector<const RouteObstacle*> RouteObstacles::near(NameId layer, const Box& area) const {
  std::vector<const RouteObstacle*> found;
  for (const int i : index_.near(area)) {
    const RouteObstacle& obstacle = obstacles_[static_cast<std::size_t>(i)];
    // The pointers lead into `obstacles_` and are good only as long as that list.
    if (is_on(obstacle, layer)) found.push_back(&obstacle);
  }
  return found;
}

}  // namespace eda
