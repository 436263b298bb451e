// The routed slots of a panel, with tabs that rows of small holes weaken.

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>

#include "eda-checks/base/copper.h"
#include "eda-checks/base/records.h"
#include "eda-checks/fabrication/panel.h"

namespace eda {
namespace {

constexpr double kHalfTab = 2.5;
constexpr double kHolePitch = 1, kHoleOffset = 0.1, kHoleDepth = 0.2;  // a third of each hole lies in the board
constexpr double kOneTabSide = 6, kTwoTabsSide = 15, kTabDistance = 55;
constexpr double kOnBox = 0.05;     // as near as an edge has to be to the box around the board
constexpr double kBetweenTabs = 2;  // room for the router
constexpr double kMostTabs = 40;    // of one side: longer boards than 2 m come from broken data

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

/// The pieces of a segment outside every gap, in increasing order.
std::vector<Interval> segment_minus_gaps(Interval segment, std::vector<Interval> gaps) {
  std::ranges::stable_sort(gaps, [](Interval a, Interval b) { return a.from < b.from; });
  std::vector<Interval> pieces;
  double reached = segment.from;
  for (const Interval& gap : gaps) {
    if (gap.from > reached) pieces.push_back({reached, std::min(gap.from, segment.to)});
    reached = std::max(reached, gap.to);
  }
  if (segment.to > reached) pieces.push_back({reached, segment.to});
  return pieces;
}

/// Pieces of each side, from the lower-left corner of the board's box.
using BySide = std::array<std::vector<Interval>, 4>;

/// Where the board has a straight edge on the box.
BySide straight_edges(const BoardModel& board) {
  const Box box = board.outline_box.value_or(Box());
  BySide edges;
  const auto add = [&](Point a, Point b) {
    const auto lies_at = [](double one, double other, double at) {
      return std::abs(one - at) < kOnBox && std::abs(other - at) < kOnBox;
    };
    const Interval along_x{std::min(a.x, b.x) - box.x0, std::max(a.x, b.x) - box.x0};
    const Interval along_y{std::min(a.y, b.y) - box.y0, std::max(a.y, b.y) - box.y0};
    if (lies_at(a.y, b.y, box.y0)) edges[kBottom].push_back(along_x);
    if (lies_at(a.y, b.y, box.y1)) edges[kTop].push_back(along_x);
    if (lies_at(a.x, b.x, box.x0)) edges[kLeft].push_back(along_y);
    if (lies_at(a.x, b.x, box.x1)) edges[kRight].push_back(along_y);
  };
  const Json::Array& drawn = (*board.json)["outlineEdges"].items();
  for (const Json& edge : drawn)
    if (edge["kind"].as_text() != "arc") add(json_xy(edge["start"]), json_xy(edge["end"]));
  if (drawn.empty())
    for (const auto& [a, b] : ring_sides(board.outline)) add(a, b);

  // A board without any, as a round one, is cut out as its box.
  if (std::ranges::all_of(edges, [](const auto& side) { return side.empty(); })) {
    edges[kBottom] = edges[kTop] = {{0, box.width()}};
    edges[kLeft] = edges[kRight] = {{0, box.height()}};
  }
  return edges;
}

/// Where a tab's holes would go through a pad.
BySide pads_at_edges(const BoardModel& board) {
  const Box box = board.outline_box.value_or(Box()), inside = box.grown(-kHoleDepth);
  BySide edges;
  for (const CopperPiece& piece : board_copper(board, {CopperPiece::kPad})) {
    const Box pad = shape_bbox(piece.shape);
    const Interval along_x{pad.x0 - box.x0, pad.x1 - box.x0}, along_y{pad.y0 - box.y0, pad.y1 - box.y0};
    if (pad.y0 < inside.y0) edges[kBottom].push_back(along_x);
    if (pad.y1 > inside.y1) edges[kTop].push_back(along_x);
    if (pad.x0 < inside.x0) edges[kLeft].push_back(along_y);
    if (pad.x1 > inside.x1) edges[kRight].push_back(along_y);
  }
  return edges;
}

/// The middle of a tab that is moved the shortest way out of `blocked`.
std::optional<double> tab_middle(double length, const std::vector<Interval>& blocked, double wanted) {
  std::optional<double> best;
  for (const Interval& free : segment_minus_gaps({0, length}, blocked)) {
    if (free.to - kHalfTab < free.from + kHalfTab) continue;
    const double centre = std::clamp(wanted, free.from + kHalfTab, free.to - kHalfTab);
    if (!best || std::abs(centre - wanted) < std::abs(*best - wanted)) best = centre;
  }
  return best;
}

/// Tabs along a side of that length, evenly spread but for what is `blocked`, and for `pads` where there is room.
std::vector<Interval> tab_intervals(double length, std::vector<Interval> blocked, std::vector<Interval> pads) {
  std::vector<Interval> tabs;
  const int count = tabs_on(length);
  std::ranges::copy(blocked, std::back_inserter(pads));
  for (int i = 0; i < count; ++i) {
    const double wanted = (i + 0.5) * length / count;
    std::optional<double> middle = tab_middle(length, pads, wanted);
    if (!middle) middle = tab_middle(length, blocked, wanted);
    if (!middle) break;
    tabs.push_back({*middle - kHalfTab, *middle + kHalfTab});
    for (auto* taken : {&blocked, &pads})
      taken->push_back({tabs.back().from - kBetweenTabs, tabs.back().to + kBetweenTabs});
  }
  std::ranges::sort(tabs, {}, &Interval::from);
  return tabs;
}

/// Which pieces of the panel hang together.
class Pieces {
 public:
  explicit Pieces(int count) : groups_(static_cast<std::size_t>(count)) {
    std::iota(groups_.begin(), groups_.end(), 0);
  }

  void join(int a, int b) { std::ranges::replace(groups_, group_of(a), group_of(b)); }
  bool are_one() const { return std::ranges::count(groups_, groups_.front()) == std::ssize(groups_); }

 private:
  int group_of(int piece) const { return groups_[static_cast<std::size_t>(piece)]; }

  std::vector<int> groups_;
};

class TabRouter {
 public:
  TabRouter(const PanelGrid& grid, const PanelPlan& plan, const BoardModel& board)
      : grid_(grid),
        plan_(plan),
        straight_(straight_edges(board)),
        pads_(pads_at_edges(board)),
        rails_(grid.rows * grid.cols),
        pieces_(rails_ + (grid.rail > 0 ? 1 : 0)) {}

  TabLayout run() {
    for (int row = 0; row < grid_.rows; ++row)
      for (int col = 0; col < grid_.cols; ++col) cut_copy(row, col);
    if (grid_.rail > 0) cut_rails();
    layout_.holds = pieces_.are_one();
    return std::move(layout_);
  }

 private:
  void cut_copy(int row, int col) {
    const int copy = row * grid_.cols + col;
    const auto [x, y] = plan_.boards[static_cast<std::size_t>(copy)];
    const double right = x + grid_.board_width, top = y + grid_.board_height;
    cut_edge({kBottom, y, x, right}, copy, row == 0 ? rails_ : copy - grid_.cols);
    cut_edge({kTop, top, x, right}, copy, row == grid_.rows - 1 ? rails_ : copy + grid_.cols);
    cut_edge({kLeft, x, y, top}, copy, col == 0 ? rails_ : copy - 1);
    cut_edge({kRight, right, y, top}, copy, col == grid_.cols - 1 ? rails_ : copy + 1);
  }

  /// Where a copy leaves that side of its box, at a round corner or a notch.
  std::vector<Interval> off_box(Side side, double length) const {
    std::vector<Interval> gaps = segment_minus_gaps({0, length}, straight_[side]);
    std::erase_if(gaps, [](const Interval& gap) { return gap.to - gap.from <= kOnBox; });
    return gaps;
  }

  /// A tab between two copies needs a straight edge of both.
  std::vector<Interval> tabs_along(const Edge& edge, bool is_outer) {
    constexpr Side kFacing[] = {kTop, kBottom, kRight, kLeft};
    const double length = edge.to - edge.from;
    std::vector<Interval> blocked = off_box(edge.side, length), pads = pads_[edge.side];
    if (!is_outer) {
      std::ranges::copy(off_box(kFacing[edge.side], length), std::back_inserter(blocked));
      std::ranges::copy(pads_[kFacing[edge.side]], std::back_inserter(pads));
    }
    std::vector<Interval> tabs = tab_intervals(length, blocked, pads);
    layout_.left_out += tabs_on(length) - static_cast<int>(tabs.size());
    for (Interval& tab : tabs) tab = {edge.from + tab.from, edge.from + tab.to};
    return tabs;
  }

  /// `beyond` is the piece on the edge's other side.
  void cut_edge(const Edge& edge, int copy, int beyond) {
    const bool is_outer = beyond == rails_;
    if (is_outer && !(grid_.rail > 0)) return;  // the panel's own edge
    const std::vector<Interval> tabs = tabs_along(edge, is_outer);
    if (!tabs.empty()) pieces_.join(copy, beyond);
    // Off its box a copy brings its own outline along, which closes the path.
    std::vector<Interval> uncut = off_box(edge.side, edge.to - edge.from);
    for (Interval& gap : uncut) gap = {edge.from + gap.from, edge.from + gap.to};
    std::ranges::copy(tabs, std::back_inserter(uncut));
    add_pieces(edge, uncut);
    // Both copies at a gap have its tabs, and only the lower or left one draws their ends across it.
    const bool draws_ends = is_outer || edge.side == kTop || edge.side == kRight;
    for (const Interval& tab : tabs) {
      if (draws_ends)
        for (const double end : {tab.from, tab.to}) add_line(edge.point(end), edge.point(end, grid_.gap));
      if (is_outer) rail_tabs_[edge.side].push_back(tab);
      add_holes(edge, (tab.from + tab.to) / 2);
    }
    layout_.tabs += static_cast<int>(tabs.size());
  }

  void add_holes(const Edge& edge, double middle) {
    for (int k = -2; k <= 2; ++k) layout_.holes.push_back(rounded(edge.point(middle + k * kHolePitch, kHoleOffset)));
  }

  void cut_rails() {
    const double rail = grid_.rail, right = plan_.width - rail, top = plan_.height - rail;
    for (const Edge& edge : {Edge{kBottom, rail, rail, right}, Edge{kTop, top, rail, right},
                             Edge{kLeft, rail, rail, top}, Edge{kRight, right, rail, top}}) {
      add_pieces(edge, rail_tabs_[edge.side]);
    }
  }

  void add_pieces(const Edge& edge, const std::vector<Interval>& uncut) {
    for (const Interval& piece : segment_minus_gaps({edge.from, edge.to}, uncut)) {
      add_line(edge.point(piece.from), edge.point(piece.to));
    }
  }

  void add_line(Point from, Point to) { layout_.lines.push_back({rounded(from), rounded(to)}); }

  const PanelGrid& grid_;
  const PanelPlan& plan_;
  const BySide straight_, pads_;
  const int rails_;  // their number among the pieces, behind the copies
  Pieces pieces_;
  std::array<std::vector<Interval>, 4> rail_tabs_;  // by side
  TabLayout layout_;
};

}  // namespace

TabLayout lay_out_tabs(const PanelGrid& grid, const PanelPlan& plan, const BoardModel& board) {
  return TabRouter(grid, plan, board).run();
}

}  // namespace eda
