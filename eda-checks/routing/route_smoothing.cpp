#include "eda-checks/routing/route_smoothing.h"

#include <algorithm>
#include <set>

namespace eda {
namespace {

/// The straight and 45-degree lines that start at one node of a path.
class LinesFrom {
 public:
  LinesFrom(const RouteSpace& space, int layer, Point start) : space_(space), layer_(layer), start_(start) {
    for (Line& line : lines_) line.clear_to = start;
  }

  /// Whether such a line leads to `p` and fits there. Only the part that no
  /// earlier question covered is tested.
  bool reaches(Point p) {
    const double dx = p.x - start_.x, dy = p.y - start_.y;
    if (!is_zero(dx) && !is_zero(dy) && !is_zero(std::abs(dx) - std::abs(dy))) return false;
    Line& line = lines_[static_cast<std::size_t>(3 * direction(dx) + direction(dy))];
    const double length = distance(start_, p);
    if (length <= distance(start_, line.clear_to)) return true;
    if (length >= line.blocked_at) return false;
    if (space_.track_fits(layer_, line.clear_to, p)) {
      line.clear_to = p;
      return true;
    }
    line.blocked_at = length;
    return false;
  }

 private:
  struct Line {
    Point clear_to;
    double blocked_at = kFarAway;  // length
  };

  static bool is_zero(double length) { return std::abs(length) < 1e-9; }
  /// Along one axis: 0 for neither way, 1 for down, 2 for up.
  static int direction(double d) { return is_zero(d) ? 0 : d < 0 ? 1 : 2; }

  const RouteSpace& space_;
  int layer_;
  Point start_;
  std::array<Line, 9> lines_;  // one for each direction
};

class Smoother {
 public:
  Smoother(const RouteSpace& space, const RouteGrid& grid, const std::vector<GridNode>& path)
      : space_(space), grid_(grid), path_(path), crossed_before_(path.size()) {
    for (std::size_t i = 1; i < path.size(); ++i) {
      if (!is_via(i)) crossed_before_[i] = space.pours_crossed(path[i].layer, point(i - 1), point(i));
    }
  }

  std::vector<GridNode> run() const {
    std::vector<GridNode> nodes{path_.front()};
    for (std::size_t at = 0; at + 1 < path_.size();) {
      at = is_via(at + 1) ? at + 1 : farthest_line(at);
      nodes.push_back(path_[at]);
    }
    return nodes;
  }

 private:
  Point point(std::size_t i) const { return grid_.grid_point(path_[i]); }
  /// Whether the path changes its layer on the way to node i.
  bool is_via(std::size_t i) const { return path_[i].layer != path_[i - 1].layer; }

  /// The last node of the layer that one line from `start` reaches.
  std::size_t farthest_line(std::size_t start) const {
    LinesFrom lines(space_, path_[start].layer, point(start));
    std::set<int> crossed(crossed_before_[start + 1].begin(), crossed_before_[start + 1].end());
    std::size_t farthest = start + 1;
    for (std::size_t i = start + 2; i < path_.size() && !is_via(i); ++i) {
      crossed.insert(crossed_before_[i].begin(), crossed_before_[i].end());
      if (lines.reaches(point(i)) && crosses_only(crossed, start, i)) farthest = i;
    }
    return farthest;
  }

  bool crosses_only(const std::set<int>& allowed, std::size_t from, std::size_t to) const {
    const std::vector<int> crossed = space_.pours_crossed(path_[from].layer, point(from), point(to));
    return std::ranges::all_of(crossed,
                               [&](int pour) { return !space_.pours()[pour].blocks() && allowed.contains(pour); });
  }

  const RouteSpace& space_;
  const RouteGrid& grid_;
  const std::vector<GridNode>& path_;
  std::vector<std::vector<int>> crossed_before_;  // the pours on the way to each node
};

/// Whether b lies on the way from a to c, which doesn't turn back.
bool is_on_straight_run(Point a, Point b, Point c) {
  const double turn = (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x);
  const double ahead = (b.x - a.x) * (c.x - b.x) + (b.y - a.y) * (c.y - b.y);
  return std::abs(turn) < 1e-9 && ahead >= 0;
}

}  // namespace

std::vector<GridNode> smooth_route(const RouteSpace& space, const RouteGrid& grid, const std::vector<GridNode>& path) {
  return Smoother(space, grid, path).run();
}

std::vector<GridNode> without_straight_nodes(const RouteGrid& grid, const std::vector<GridNode>& path) {
  std::vector<GridNode> nodes;
  for (std::size_t i = 0; i < path.size(); ++i) {
    const bool is_end = i == 0 || i + 1 == path.size();
    if (!is_end && path[i - 1].layer == path[i].layer && path[i].layer == path[i + 1].layer &&
        is_on_straight_run(grid.grid_point(path[i - 1]), grid.grid_point(path[i]), grid.grid_point(path[i + 1]))) {
      continue;
    }
    nodes.push_back(path[i]);
  }
  return nodes;
}

}  // namespace eda
