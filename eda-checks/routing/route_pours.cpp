/*
 * Tells which pours of other nets a straight piece of track touches, and whether it has to keep
 * out of them. RoutePours takes the pours from the board once and settles there which are avoided
 * or exempt, so a query is left with the geometry. The number of a pour is its place in that list,
 * not in the board's.
 */
#include "eda-checks/routing/route_pours.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/one_of.h"
#include "core/base/text.h"

namespace eda {
namespace {

bool holds_pad(const RoutePour& pour, const Pad& pad) {
  return (is_through_pad(pad) || pad.layer == pour.layer) && point_in_polygon(pad.at, pour.shape.ring);
}

}  // namespace

AvoidPours::AvoidPours(const Json& args) : all_(args["avoidPours"].is_true()) {
  // A plain true or false is settled by the initialiser; the rest is for lists of names.
  if (args["avoidPours"].is_bool()) return;
  const std::optional<std::vector<std::string>> nets = arg_texts(args, "avoidPours");
  if (!nets) return;
  for (const std::string& net : *nets) nets_.push_back(lower(net));
  all_ = nets_.empty();
}

bool AvoidPours::pour_is_avoided(const std::string& net) const { return all_ || is_one_of(lower(net), nets_); }

RoutePours::RoutePours(const BoardModel& board, const NameSet& route_net, const std::array<const Pad*, 2>& ends,
                       const AvoidPours& avoid) {
  for (const Polygon& polygon : board.polygons) {
    if (!is_pour(polygon) || polygon.net <= 0 || route_net.contains(polygon.net) || polygon.points.size() < 3) continue;
    RoutePour pour{polygon.net,
                   polygon.layer,
                   CopperShape::polygon(polygon.points),
                   ring_bounds(polygon.points),
                   avoid.pour_is_avoided(board.net(polygon)),
                   false};
    // Set after the pour is built, because holds_pad reads its layer and ring.
    pour.exempt = std::ranges::any_of(ends, [&](const Pad* pad) { return holds_pad(pour, *pad); });
    pours_.push_back(std::move(pour));
  }
}

bool RoutePours::crosses(const RoutePour& pour, NameId layer, Point a, Point b, double width) {
  // A track of 0.25 reaches 0.125 to each side; exactly touching is not crossing. The boxes are
  // compared first, to spare distant pours the polygon distance.
  return pour.layer == layer && rect_gap(pour.box, segment_box(a, b)) < width / 2 &&
         probe_segment_distance(pour.shape, a, b) < width / 2;
}

std::vector<int> RoutePours::pours_crossed(NameId layer, Point a, Point b, double width) const {
  std::vector<int> crossed;
  for (std::size_t i = 0; i < pours_.size(); ++i) {
    if (crosses(pours_[i], layer, a, b, width)) crossed.push_back(static_cast<int>(i));
  }
  return crossed;
}

bool RoutePours::crosses_any(NameId layer, Point a, Point b, double width) const {
  return std::ranges::any_of(pours_, [&](const RoutePour& pour) { return crosses(pour, layer, a, b, width); });
}

bool RoutePours::enters_avoided(NameId layer, Point a, Point b, double width) const {
  return std::ranges::any_of(pours_,
                             [&](const RoutePour& pour) { return pour.blocks() && crosses(pour, layer, a, b, width); });
}

}  // namespace eda
