/*
 * Gathers the copper of a set of nets once, in the constructor, and then answers point queries
 * against it. Poured fills and unpoured polygons become areas with holes, while tracks, arcs and
 * drawn copper stay shapes. A query tests the areas first, then the shapes.
 */
#include "eda-checks/routing/net_copper.h"

#include <algorithm>

#include "eda-checks/base/check_input.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/records.h"

namespace eda {

NetCopper::NetCopper(const BoardModel& board, const Json::Array& pours, const NameSet& net) {
  for (const Json& pour : pours) {
    if (!net.contains(board.nets.find(record_net(pour)))) continue;
    // Set even if the pour has no fills: reaches() then answers from real copper instead of true.
    has_pour_ = true;
    for (const Json& island : pour["fills"].items()) {
      std::vector<Ring> holes;
      for (const Json& hole : island["holes"].items()) holes.push_back(json_point_list(hole));
      add(json_point_list(island["outline"]), std::move(holes));
    }
  }
  for (const Polygon& polygon : board.polygons) {
    if (!is_pour(polygon) || !net.contains(polygon.net)) continue;
    has_pour_ = true;
    if (is_poured(polygon, pours)) continue;
    add(polygon.points, pour_cutouts(board, board.layer(polygon)));
  }
  using Kind = CopperPiece::Kind;
  for (const CopperPiece& piece : board_copper(board, {Kind::kTrack, Kind::kArc, Kind::kDrawn})) {
    if (net.contains(piece.net)) drawn_.push_back(piece.shape);
  }
}

void NetCopper::add(Ring outline, std::vector<Ring> holes) {
  // Taken before the outline is moved away on the next line.
  const Box bounds = ring_bounds(outline);
  areas_.push_back({std::move(outline), std::move(holes), bounds});
}

bool NetCopper::reaches(Point center, double radius) const {
  if (!has_pour_) return true;
  const Box disc = segment_box(center, center).grown(radius);
  const auto touches = [&](const Area& area) {
    if (rect_gap(area.bounds, disc) > 0) return false;
    const auto holds = [&](const Ring& ring) { return point_in_polygon(center, ring); };
    const auto is_at_rim = [&](const Ring& ring) { return ring_distance(center, ring) < radius; };
    // A hole frees the disc only if the disc lies wholly inside: at radius 0.3, a centre 0.5 from
    // the hole's rim misses the copper, one 0.2 from it touches.
    return (holds(area.outline) || is_at_rim(area.outline)) &&
           std::ranges::none_of(area.holes, [&](const Ring& hole) { return holds(hole) && !is_at_rim(hole); });
  };
  return std::ranges::any_of(areas_, touches) || std::ranges::any_of(drawn_, [&](const CopperShape& shape) {
           return probe_segment_distance(shape, center, center) < radius;
         });
}

}  // namespace eda
