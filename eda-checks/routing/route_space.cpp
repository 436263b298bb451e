/*
 * Decides where one route's tracks and vias may go by asking several indexes of the board, which
 * the constructor builds once for all later questions. Callers give layers as positions in the
 * request's list, and `layer_id` turns them into the board's ids before an index is asked.
 */
#include "eda-checks/routing/route_space.h"

namespace eda {
namespace {

// The net's own tracks are left out, so they don't keep a new via away.
std::vector<CopperPiece> pads_and_vias_of(const BoardModel& board, const NameSet& net) {
  std::vector<CopperPiece> copper = board_copper(board, {CopperPiece::kPad, CopperPiece::kVia});
  std::erase_if(copper, [&](const CopperPiece& piece) { return !net.contains(piece.net); });
  return copper;
}

}  // namespace

// `route_net_` is declared before the indexes and pours that are built from it, and must stay so.
RouteSpace::RouteSpace(const BoardModel& board, const RouteRequest& request)
    : request_(request),
      track_{CopperKind::wire, request.ends[0]->net, request.width},
      route_net_(board.nets, {request.net}),
      area_(board),
      other_nets_(board, copper_beside(board, route_net_), request.clearances),
      own_net_(board, pads_and_vias_of(board, route_net_), Clearances(request.track_clearance())),
      holes_(board, request.hole_wall),
      pours_(board, route_net_, request.ends, request.avoid) {
  for (const std::string& layer : request.layers) layers_.push_back(board.layers.find(layer));
}

bool RouteSpace::track_fits(int layer, Point a, Point b) const {
  // The area is asked about the centre line, hence the half width: 0.3 mm of clearance and a 0.2
  // mm track need 0.4 mm.
  return area_.holds(a, b, request_.edge_clearance + track_.width / 2) &&
         other_nets_.has_room(track_, layer_id(layer), a, b);
}

bool RouteSpace::track_is_legal(int layer, Point a, Point b) const {
  return track_fits(layer, a, b) && !pours_.enters_avoided(layer_id(layer), a, b, request_.width);
}

bool RouteSpace::via_is_legal(Point p) const {
  constexpr NameId kNoNet = 0;  // what is on the via's own net would not count
  // A via is a track of no length here, from p to p.
  return area_.holds(p, p, request_.edge_clearance + request_.via.inner / 2) &&
         other_nets_.has_room_for_via(request_.ends[0]->net, p, request_.via) &&
         holes_.has_room(p, request_.via.drill) &&
         own_net_.has_room({CopperKind::via, kNoNet, request_.via.outer}, kEveryLayer, p, p);
}

std::vector<int> RouteSpace::pours_crossed(int layer, Point a, Point b) const {
  return pours_.pours_crossed(layer_id(layer), a, b, request_.width);
}

bool RouteSpace::crosses_a_pour(int layer, Point a, Point b) const {
  return pours_.crosses_any(layer_id(layer), a, b, request_.width);
}

}  // namespace eda
