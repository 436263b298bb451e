// Connections that are not routed yet, as straight lines.
#pragma once

#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

/// The length of the shortest tree that joins all points; 0 for fewer than two.
double spanning_tree_length(const std::vector<Point>& points);

/// How long the connections of a part's pads are with the part turned by
/// `degrees` about its origin. A net with `plane_net_pads` or more pads on other
/// parts counts with the nearest of them only.
double turn_airline_length(const ByName<std::vector<const Pad*>>& pads_by_net, const std::vector<const Pad*>& part_pads,
                           Point origin, std::size_t plane_net_pads, double degrees);

}  // namespace eda
