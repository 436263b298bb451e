// What plan_route is asked for.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "eda-checks/base/clearances.h"
#include "eda-checks/routing/route_pours.h"
#include "eda-checks/routing/via_plan.h"

namespace eda {

/// One connection to plan. Lengths are millimetres.
struct RouteRequest {
  RouteRequest(const CheckInput& input, const BoardModel& board) : clearances(input, board, 0.2) {}

  std::string net;                      // as the caller writes it
  std::array<const Pad*, 2> ends{};     // from, to
  std::vector<std::string> layers;      // a layer of the route is an index into these
  std::vector<std::string> all_layers;  // the board's and the route's: a via goes through them
  double width = 0;
  std::string width_from;  // who said so
  PlannedVia planned_via{};
  ViaRings via{};  // what is drilled then
  Clearances clearances;
  double edge_clearance = 0, hole_wall = 0;

  double track_clearance() const { return clearances.between(CopperKind::wire, CopperKind::wire); }
  /// Between the middles of two vias of this route.
  double vias_apart() const { return max_number(via.outer + track_clearance(), via.drill + hole_wall); }

  double grid = 0;
  bool allow_vias = true;
  double via_cost = 0, pour_cost = 0;
  std::size_t max_nodes = 0;
  AvoidPours avoid;
  bool smooth = true;
};

/// The check ends where it isn't complete.
RouteRequest read_route_request(const CheckInput& input, const BoardModel& board);

}  // namespace eda
