/*
 * Runs an A* search over the crossings of two line sets, repeated for each of the route's layers.
 * `RouteGrid` fixes the lines first, and `search_route` then builds a fresh `RouteSearch` and
 * calls `run` on it once, since its state is never reset. `run` takes the cheapest open node,
 * closes it and lets `expand` offer its neighbours through `step` for tracks or `reach` for vias.
 * Geometry is asked of `RouteSpace` only when a step would improve a node, and the answers are
 * kept beside the nodes.
 */
#include "eda-checks/routing/route_search.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <queue>
#include <tuple>

namespace eda {
namespace {

/// The lines of one axis from `lo` to `hi`, and those through `p1` and `p2`, ascending.
std::vector<double> grid_axis(double lo, double hi, double step, double p1, double p2) {
  // No track is as short as that.
  const auto is_at = [](double a, double b) { return std::abs(a - b) < 0.001; };
  // With lo 0, hi 1, step 0.25 and an end at 0.3, the lines are 0, 0.25, 0.3, 0.5, 0.75 and 1. An
  // end outside lo to hi still gets its line.
  std::vector<double> lines;
  // Exactly there: between the neighbours of a fine-pitch pad there may be no hair's room.
  if (std::isfinite(p1)) lines.push_back(p1);
  if (std::isfinite(p2) && !is_at(p1, p2)) lines.push_back(p2);
  for (int k = 0; k <= std::floor((hi - lo) / step); ++k) {
    // A regular line that all but coincides with an end's line is dropped, so that no two
    // neighbours are a meaningless step apart.
    const double line = round_mm(lo + k * step);
    if (!is_at(line, p1) && !is_at(line, p2)) lines.push_back(line);
  }
  std::ranges::sort(lines);
  return lines;
}

/// The line at this place.
int axis_index(const std::vector<double>& axis, double x) {
  // The nearest line, and the lower one on a tie. An end pad finds its own exact line, or the
  // other end's where `grid_axis` merged the two.
  const auto line = std::ranges::min_element(axis, {}, [x](double at) { return std::abs(at - x); });
  return static_cast<int>(line - axis.begin());
}

/// Costs are compared in whole micro-units, so that equal ways are equal.
std::int64_t cost_key(double cost) {
  // For example, 1.2500004 becomes 1250000, the same key as 1.25.
  const double micro = std::round(cost * 1e6);
  if (std::isnan(micro)) return 0;
  // Just below 2^63: casting a double beyond the range of int64 is undefined, so larger costs are
  // clamped instead.
  constexpr double kLimit = 9.2e18;
  if (std::abs(micro) < kLimit) return static_cast<std::int64_t>(micro);
  return micro > 0 ? std::numeric_limits<std::int64_t>::max() : std::numeric_limits<std::int64_t>::min();
}

// An entry of the open queue. `std::greater` turns the priority queue into one that yields the
// smallest entry first; the node number settles the last ties, so that the order of expansion
// doesn't depend on the heap.
struct OpenEntry {
  std::int64_t total, so_far;  // cost keys
  int node;                    // ascending by column, row and layer

  friend bool operator>(const OpenEntry& a, const OpenEntry& b) {
    return std::tie(a.total, a.so_far, a.node) > std::tie(b.total, b.so_far, b.node);
  }
};

/// What a test said that is never asked twice.
enum class Known : std::uint8_t { unknown, legal, illegal };

// `known` is the caller's slot and is written in place; the test runs only while the slot is still
// unknown.
template <typename Test>
bool ask_once(Known& known, Test test) {
  if (known == Known::unknown) known = test() ? Known::legal : Known::illegal;
  return known == Known::legal;
}

class RouteSearch {
 public:
  RouteSearch(const RouteSpace& space, const RouteGrid& grid, const RouteRequest& request,
              const std::array<std::vector<int>, 2>& end_layers)
      : space_(space),
        grid_(grid),
        request_(request),
        columns_(static_cast<int>(grid.xs.size())),
        rows_(static_cast<int>(grid.ys.size())),
        layers_(static_cast<int>(request.layers.size())),
        start_layers_(end_layers[0]),
        goal_(node_at(request.ends[1]->at)),
        is_goal_layer_(request.layers.size()),
        vias_(static_cast<std::size_t>(columns_ * rows_)),
        nodes_(static_cast<std::size_t>(columns_ * rows_ * layers_)) {
    for (const int layer : end_layers[1]) is_goal_layer_[static_cast<std::size_t>(layer)] = true;
  }

  FoundRoute run() {
    GridNode start = node_at(request_.ends[0]->at);
    for (const int layer : start_layers_) {
      // Each start layer is a root at cost 0, so leaving the pad on any of them needs no via.
      start.layer = layer;
      reach(start, 0, -1);
    }
    while (!open_.empty()) {
      const int number = open_.top().node;
      open_.pop();
      // `reach` pushes a new entry when a node gets cheaper and leaves the old one in the queue.
      // The cheaper one comes out first and closes the node; the leftovers end here.
      if (at(number).closed) continue;
      at(number).closed = true;
      ++expanded_;
      const GridNode node = node_of(number);
      // Tested before the limit, so a goal that is the last node allowed still counts.
      if (is_goal(node)) return {path_to(number), expanded_};
      if (expanded_ >= request_.max_nodes) break;
      expand(node, number);
    }
    return {{}, expanded_};
  }

 private:
  struct NodeState {
    double cost = std::numeric_limits<double>::infinity();
    int came_from = -1;
    bool closed = false;
    // Each slot serves both directions of its step: going left or down uses the slot of the
    // neighbour there.
    Known right = Known::unknown, up = Known::unknown;  // the steps to the next column and row
  };

  // `node_of` undoes this. With 10 rows and 2 layers, {3, 4, 1} is (3 * 10 + 4) * 2 + 1 = 69, and
  // 69 gives back 69 / 2 / 10 = 3, 34 % 10 = 4 and 69 % 2 = 1.
  int number_of(const GridNode& node) const { return (node.ix * rows_ + node.iy) * layers_ + node.layer; }
  GridNode node_of(int number) const { return {number / layers_ / rows_, number / layers_ % rows_, number % layers_}; }
  GridNode node_at(Point p) const { return {axis_index(grid_.xs, p.x), axis_index(grid_.ys, p.y), 0}; }
  NodeState& at(int number) { return nodes_[static_cast<std::size_t>(number)]; }
  const NodeState& at(int number) const { return nodes_[static_cast<std::size_t>(number)]; }

  bool is_goal(const GridNode& node) const {
    return node.ix == goal_.ix && node.iy == goal_.iy && is_goal_layer_[static_cast<std::size_t>(node.layer)];
  }

  /// Never more than the rest of the way costs.
  double route_heuristic(const GridNode& node) const {
    // Steps run along one axis at a time, so the rest is at least the sum of both distances, plus
    // one via where the goal pad has no copper on this layer.
    const Point p = grid_.grid_point(node), goal = request_.ends[1]->at;
    const double via = is_goal_layer_[static_cast<std::size_t>(node.layer)] ? 0 : request_.via_cost;
    return std::abs(p.x - goal.x) + std::abs(p.y - goal.y) + via;
  }

  // The margin keeps rounding noise from replacing a way by an equal one. A node not reached yet
  // has infinite cost, so any finite cost is better.
  bool is_better(int number, double cost) const { return !at(number).closed && !(cost >= at(number).cost - 1e-9); }

  void reach(const GridNode& node, double cost, int from) {
    const int number = number_of(node);
    if (!is_better(number, cost)) return;
    NodeState& state = at(number);
    state.cost = cost;
    state.came_from = from;
    open_.push({cost_key(cost + route_heuristic(node)), cost_key(cost), number});
  }

  void expand(const GridNode& node, int number) {
    const auto [ix, iy, layer] = node;
    if (ix + 1 < columns_) step(node, {ix + 1, iy, layer}, at(number).right, number);
    if (ix > 0) step(node, {ix - 1, iy, layer}, at(number_of({ix - 1, iy, layer})).right, number);
    if (iy + 1 < rows_) step(node, {ix, iy + 1, layer}, at(number).up, number);
    if (iy > 0) step(node, {ix, iy - 1, layer}, at(number_of({ix, iy - 1, layer})).up, number);
    if (!request_.allow_vias || !via_is_legal(node, number)) return;
    // A via goes through all layers, so one legal via opens each other layer at the same price.
    for (int other = 0; other < layers_; ++other) {
      if (other != layer) reach({ix, iy, other}, at(number).cost + request_.via_cost, number);
    }
  }

  void step(const GridNode& from, const GridNode& to, Known& known, int from_number) {
    const Point a = grid_.grid_point(from), b = grid_.grid_point(to);
    double cost = std::abs(a.x - b.x) + std::abs(a.y - b.y);
    // The plain length is the least that the step can cost. If even that doesn't improve the node,
    // the geometric tests are spared.
    if (!is_better(number_of(to), at(from_number).cost + cost)) return;
    if (!ask_once(known, [&] { return space_.track_is_legal(from.layer, a, b); })) return;
    // With a pour cost of 2, a step of 0.5 mm through a pour costs 0.5 * 3 = 1.5. `reach` compares
    // again with this final cost.
    if (request_.pour_cost > 0 && space_.crosses_a_pour(from.layer, a, b)) cost *= 1 + request_.pour_cost;
    reach(to, at(from_number).cost + cost, from_number);
  }

  bool via_is_legal(const GridNode& node, int number) {
    Known& known = vias_[static_cast<std::size_t>(node.ix * rows_ + node.iy)];
    // Only the board's answer is kept. The distance to the route's own vias depends on the way
    // that led here, so it is worked out anew each time.
    return ask_once(known, [&] { return space_.via_is_legal(grid_.grid_point(node)); }) && is_clear_of_own_vias(number);
  }

  /// A way that goes down and up again at once would drill two holes into each other.
  bool is_clear_of_own_vias(int number) const {
    const Point via = grid_.grid_point(node_of(number));
    const double apart = request_.vias_apart();
    double walked = 0;
    // Walks back towards the start and stops after twice the needed distance of track. A change of
    // layer adds nothing to `walked`, so a node just reached by a via meets that via at distance
    // 0.
    for (int later = number; walked < 2 * apart && at(later).came_from >= 0; later = at(later).came_from) {
      const GridNode a = node_of(at(later).came_from), b = node_of(later);
      if (a.layer != b.layer && distance(grid_.grid_point(b), via) < apart - kGapTolerance) return false;
      walked += distance(grid_.grid_point(a), grid_.grid_point(b));
    }
    return true;
  }

  std::vector<GridNode> path_to(int number) const {
    std::vector<GridNode> path;
    for (; number >= 0; number = at(number).came_from) path.push_back(node_of(number));
    std::ranges::reverse(path);
    return path;
  }

  const RouteSpace& space_;
  const RouteGrid& grid_;
  const RouteRequest& request_;
  // Members are initialised in this order: `goal_` needs the grid and request above it, and the
  // vectors need these counts.
  int columns_, rows_, layers_;
  const std::vector<int>& start_layers_;
  GridNode goal_;
  std::vector<bool> is_goal_layer_;
  std::vector<Known> vias_;  // for each column and row
  std::vector<NodeState> nodes_;
  std::priority_queue<OpenEntry, std::vector<OpenEntry>, std::greater<>> open_;
  std::size_t expanded_ = 0;
};

}  // namespace

RouteGrid::RouteGrid(const Box& outline, double step, Point from, Point to)
    : xs(grid_axis(outline.x0, outline.x1, step, from.x, to.x)),
      ys(grid_axis(outline.y0, outline.y1, step, from.y, to.y)) {}

FoundRoute search_route(const RouteSpace& space, const RouteGrid& grid, const RouteRequest& request,
                        const std::array<std::vector<int>, 2>& end_layers) {
  return RouteSearch(space, grid, request, end_layers).run();
}

}  // namespace eda
