// What plan_route is asked for.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "eda-checks/base/check_input.h"
#include "eda-checks/routing/route_pours.h"

namespace eda {

/// One connection to plan. Lengths are millimetres.
struct RouteRequest {
  std::string net;                      // as the caller writes it
  std::array<const Pad*, 2> ends{};     // from, to
  std::vector<std::string> layers;      // a layer of the route is an index into these
  std::vector<std::string> all_layers;  // the board's and the route's: a via goes through them
  double width = 0, via_size = 0, via_drill = 0;
  std::string width_from, via_from;  // who said so
  double clearance = 0, edge_clearance = 0;
  double grid = 0;
  bool allow_vias = true;
  double via_cost = 0, pour_cost = 0;
  std::size_t max_nodes = 0;
  AvoidPours avoid;
  bool smooth = true;
};

/// Null when `request` is complete, else the check's whole answer.
Json read_route_request(const CheckInput& input, const BoardModel& board, RouteRequest& request);

}  // namespace eda
