// Finds the cheapest way between two pads on a grid over the board.
#pragma once

#include <array>
#include <vector>

#include "eda-checks/routing/route_space.h"

namespace eda {

struct GridNode {
  int ix = 0, iy = 0;
  int layer = 0;  // of the route
};

/// Regular lines from the outline's low corner, and lines through the end pads.
struct RouteGrid {
  std::vector<double> xs, ys;

  RouteGrid(const Box& outline, double step, Point from, Point to);
  Point grid_point(const GridNode& node) const {
    return {xs[static_cast<std::size_t>(node.ix)], ys[static_cast<std::size_t>(node.iy)]};
  }
};

struct FoundRoute {
  std::vector<GridNode> path;  // empty: there is none
  std::size_t expanded_nodes = 0;
};

/// `end_layers` are the route's layers on which each end pad has copper.
FoundRoute search_route(const RouteSpace& space, const RouteGrid& grid, const RouteRequest& request,
                        const std::array<std::vector<int>, 2>& end_layers);

}  // namespace eda
