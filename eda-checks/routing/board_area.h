// Where on the board copper may lie.
#pragma once

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/box_index.h"

namespace eda {

/// Inside the outline and outside of what is milled out of the board.
class BoardArea {
 public:
  explicit BoardArea(const BoardModel& board);

  /// A board without an outline holds nothing.
  bool contains(Point p) const;
  /// Whether the segment a-b keeps `distance` from every edge.
  bool is_clear_of_edges(Point a, Point b, double distance) const;
  /// Both ends on the board, and that far from every edge.
  bool holds(Point a, Point b, double distance) const;

 private:
  struct Edge {
    Point a, b;
  };
  static std::vector<Edge> edges_of(const BoardModel& board);
  static BoxIndex index_of(const std::vector<Edge>& edges);

  const BoardModel& board_;
  std::vector<Edge> edges_;
  BoxIndex index_;
};

}  // namespace eda
