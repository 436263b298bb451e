// The routed slots of a panel, with tabs that rows of small holes weaken.

#include <algorithm>
#include <array>

#include "eda-checks/fabrication/panel.h"

namespace eda {
namespace {

constexpr double kHalfTab = 2.5;
constexpr double kHolePitch = 1, kHoleOffset = 0.1;  // a third of each hole lies in the board
constexpr double kOneTabSide = 6, kTwoTabsSide = 15, kTabDistance = 55;
constexpr double kMostTabs = 40;  // of one side: longer boards than 2 m come from broken data

struct Interval {
  double from, to;
};

Point rounded(Point p) { return {round_mm(p.x), round_mm(p.y)}; }

enum Side { kBottom, kTop, kLeft, kRight };

/// One side of one copy, or of a rail.
struct Edge {
  Side side;
  double at;  // its fixed coordinate
  double from, to;

  /// A point at a distance along the edge, and moved off it towards the outside.
  Point point(double along, double out = 0) const {
    const double across = side == kTop || side == kRight ? at + out : at - out;
    return side == kBottom || side == kTop ? Point{along, across} : Point{across, along};
  }
};

int tabs_on(double length) {
  if (!(length >= kOneTabSide)) return 0;
  if (length < kTwoTabsSide) return 1;
  return static_cast<int>(std::clamp(std::ceil(length / kTabDistance), 2.0, kMostTabs));
}

std::vector<Interval> tab_intervals(const Edge& edge) {
  std::vector<Interval> tabs;
  const double length = edge.to - edge.from;
  const int count = tabs_on(length);
  for (int i = 0; i < count; ++i) {
    const double centre = edge.from + (i + 0.5) * length / count;
    tabs.push_back({centre - kHalfTab, centre + kHalfTab});
  }
  return tabs;
}

/// The pieces of a segment outside every gap, in increasing order.
std::vector<Interval> segment_minus_gaps(Interval segment, std::vector<Interval> gaps) {
  std::stable_sort(gaps.begin(), gaps.end(), [](Interval a, Interval b) { return a.from < b.from; });
  std::vector<Interval> pieces;
  double reached = segment.from;
  for (const Interval& gap : gaps) {
    if (gap.from > reached) pieces.push_back({reached, std::min(gap.from, segment.to)});
    reached = std::max(reached, gap.to);
  }
  if (segment.to > reached) pieces.push_back({reached, segment.to});
  return pieces;
}

class TabRouter {
 public:
  TabRouter(const PanelGrid& grid, const PanelPlan& plan) : grid_(grid), plan_(plan) {}

  TabLayout run() {
    for (int i = 0; i < grid_.rows * grid_.cols; ++i) cut_copy(i / grid_.cols, i % grid_.cols);
    if (grid_.rail > 0) cut_rails();
    return std::move(layout_);
  }

 private:
  void cut_copy(int row, int col) {
    const auto [x, y] = plan_.boards[static_cast<std::size_t>(row * grid_.cols + col)];
    const double right = x + grid_.board_width, top = y + grid_.board_height;
    cut_edge({kBottom, y, x, right}, row == 0);
    cut_edge({kTop, top, x, right}, row == grid_.rows - 1);
    cut_edge({kLeft, x, y, top}, col == 0);
    cut_edge({kRight, right, y, top}, col == grid_.cols - 1);
  }

  /// `is_outer`: no other copy lies beyond it.
  void cut_edge(const Edge& edge, bool is_outer) {
    if (is_outer && !(grid_.rail > 0)) return;  // the panel's own edge
    const std::vector<Interval> tabs = tab_intervals(edge);
    add_pieces(edge, tabs);
    for (const Interval& tab : tabs) {
      // Two copies share a gap; the one before it closes it.
      if (is_outer || edge.side == kTop || edge.side == kRight) {
        for (const double end : {tab.from, tab.to}) add_line(edge.point(end), edge.point(end, grid_.gap));
      }
      if (is_outer) rail_tabs_[edge.side].push_back(tab);
      const double centre = (tab.from + tab.to) / 2;
      for (int k = -2; k <= 2; ++k) {
        layout_.holes.push_back(rounded(edge.point(centre + k * kHolePitch, kHoleOffset)));
      }
    }
    layout_.tabs += static_cast<int>(tabs.size());
  }

  void cut_rails() {
    const double rail = grid_.rail, right = plan_.width - rail, top = plan_.height - rail;
    for (const Edge& edge : {Edge{kBottom, rail, rail, right}, Edge{kTop, top, rail, right},
                             Edge{kLeft, rail, rail, top}, Edge{kRight, right, rail, top}}) {
      add_pieces(edge, rail_tabs_[edge.side]);
    }
  }

  void add_pieces(const Edge& edge, const std::vector<Interval>& tabs) {
    for (const Interval& piece : segment_minus_gaps({edge.from, edge.to}, tabs)) {
      add_line(edge.point(piece.from), edge.point(piece.to));
    }
  }

  void add_line(Point from, Point to) { layout_.lines.push_back({rounded(from), rounded(to)}); }

  const PanelGrid& grid_;
  const PanelPlan& plan_;
  std::array<std::vector<Interval>, 4> rail_tabs_;  // by side
  TabLayout layout_;
};

}  // namespace

TabLayout lay_out_tabs(const PanelGrid& grid, const PanelPlan& plan) { return TabRouter(grid, plan).run(); }

}  // namespace eda
