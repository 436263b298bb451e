#include "eda-checks/routing/route_space.h"

#include <algorithm>

namespace eda {
namespace {

using Kind = RouteObstacle::Kind;

std::vector<RouteObstacle> build_route_obstacles(const BoardModel& board, const NameSet& route_net,
                                                 const std::vector<std::string>& copper_layers) {
  std::vector<NameId> layers{kEveryLayer};
  for (const std::string& layer : copper_layers) layers.push_back(board.layers.find(layer));
  std::vector<RouteObstacle> copper =
      board_copper(board, {Kind::kPad, Kind::kTrack, Kind::kArc, Kind::kVia, Kind::kDrawn});
  std::erase_if(copper, [&](const RouteObstacle& piece) {
    return (piece.net > 0 && route_net.contains(piece.net)) ||
           std::find(layers.begin(), layers.end(), piece.layer) == layers.end();
  });
  return copper;
}

std::vector<RouteObstacle> own_pads_and_vias(const BoardModel& board, const NameSet& route_net) {
  std::vector<RouteObstacle> copper = board_copper(board, {Kind::kPad, Kind::kVia});
  std::erase_if(copper, [&](const RouteObstacle& piece) { return !route_net.contains(piece.net); });
  return copper;
}

}  // namespace

RouteSpace::RouteSpace(const BoardModel& board, const RouteRequest& request,
                       const std::vector<std::string>& copper_layers)
    : request_(request),
      route_net_(board.nets, {request.net}),
      area_(board),
      other_nets_(build_route_obstacles(board, route_net_, copper_layers)),
      own_net_(own_pads_and_vias(board, route_net_)),
      pours_(board, route_net_, request.ends, request.avoid) {
  for (const std::string& layer : request.layers) layers_.push_back(board.layers.find(layer));
}

bool RouteSpace::track_fits(int layer, Point a, Point b) const {
  const double half_width = request_.width / 2;
  return area_.holds(a, b, request_.edge_clearance + half_width) &&
         other_nets_.segment_clear_of_copper(layer_id(layer), a, b, request_.clearance + half_width);
}

bool RouteSpace::track_is_legal(int layer, Point a, Point b) const {
  return track_fits(layer, a, b) && !pours_.enters_avoided(layer_id(layer), a, b, request_.width);
}

bool RouteSpace::via_is_legal(Point p) const {
  const double radius = request_.via_size / 2;
  return area_.holds(p, p, request_.edge_clearance + radius) &&
         other_nets_.segment_clear_of_copper(kEveryLayer, p, p, request_.clearance + radius) &&
         own_net_.segment_clear_of_copper(kEveryLayer, p, p, request_.clearance + radius);
}

std::vector<int> RouteSpace::pours_crossed(int layer, Point a, Point b) const {
  return pours_.pours_crossed(layer_id(layer), a, b, request_.width);
}

bool RouteSpace::crosses_a_pour(int layer, Point a, Point b) const {
  return pours_.crosses_any(layer_id(layer), a, b, request_.width);
}

}  // namespace eda
