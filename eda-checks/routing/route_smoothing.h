// Makes a path on the grid look like a track: fewer corners, and 45 degrees at them.
#pragma once

#include "eda-checks/routing/route_search.h"

namespace eda {

/// Replaces pieces of the path by straight and 45-degree lines that fit as well
/// and run through no other pours.
std::vector<GridNode> smooth_route(const RouteSpace& space, const RouteGrid& grid, const std::vector<GridNode>& path);

/// The path without the nodes in the middle of straight runs.
std::vector<GridNode> without_straight_nodes(const RouteGrid& grid, const std::vector<GridNode>& path);

}  // namespace eda
