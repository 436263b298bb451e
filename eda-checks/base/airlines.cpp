/*
 * Measures unrouted connections in two layers. For each pad of a part, turn_airline_length gathers
 * the net's pads on other parts, turns the pad to its trial place and adds a spanning tree or just
 * the nearest distance. Nothing is kept between calls and the pads stay unmoved, so angles can be
 * tried in any order.
 */
#include "eda-checks/base/airlines.h"

namespace eda {

// Prim's method: the tree grows by the nearest point, the earliest among equals.
double spanning_tree_length(const std::vector<Point>& points) {
  struct Waiting {
    Point at;
    double distance2;  // to the tree
  };
  if (points.empty()) return 0;
  std::vector<Waiting> waiting;
  waiting.reserve(points.size());
  for (const Point p : points) waiting.push_back({p, kFarAway});
  double total = 0;
  std::size_t next = 0;
  // Each round adds one edge, so a single point gives 0. For (0,0), (3,4), (3,0) the edges are 3
  // and 4, in total 7.
  for (std::size_t left = points.size(); left > 1; --left) {
    const Point taken = waiting[next].at;
    // Moving the rest down keeps the points in order, which settles ties.
    waiting.erase(waiting.begin() + static_cast<std::ptrdiff_t>(next));
    next = 0;
    for (std::size_t i = 0; i < waiting.size(); ++i) {
      const double dx = waiting[i].at.x - taken.x, dy = waiting[i].at.y - taken.y;
      waiting[i].distance2 = min_number(dx * dx + dy * dy, waiting[i].distance2);
      if (waiting[i].distance2 < waiting[next].distance2) next = i;
    }
    total += std::sqrt(waiting[next].distance2);
  }
  return total;
}

double turn_airline_length(const ByName<std::vector<const Pad*>>& pads_by_net, const std::vector<const Pad*>& part_pads,
                           Point origin, std::size_t plane_net_pads, double degrees) {
  double total = 0;
  for (const Pad* pad : part_pads) {
    std::vector<Point> points;  // the net's pads on other parts
    for (const Pad* other : pads_by_net[pad->net])
      if (other->ref != pad->ref) points.push_back(other->at);
    if (points.empty()) continue;
    const Point offset = turned({pad->at.x - origin.x, pad->at.y - origin.y}, degrees);
    const Point at{origin.x + offset.x, origin.y + offset.y};
    // The part's own pad isn't counted yet: with a limit of 3, two other pads make a tree of three
    // points, while three give only the nearest distance.
    if (points.size() < plane_net_pads) {
      points.push_back(at);
      total += spanning_tree_length(points);
    } else {
      double nearest = kFarAway;
      for (const Point p : points) nearest = min_number(nearest, distance(at, p));
      total += nearest;
    }
  }
  return total;
}

}  // namespace eda
