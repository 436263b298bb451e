// Where on the board copper and parts may lie.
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
  /// Whether a part or a text fits there, that far from every edge. Without an
  /// outline nobody knows where the board ends, so that it fits everywhere.
  bool has_room_for(const Box& box, double distance = 0) const;

 private:
  struct Edge {
    Point a, b;
    double reach = 0;  // half the width that it is drawn with
  };
  static std::vector<Edge> edges_of(const BoardModel& board);

  const BoardModel& board_;
  Box bounds_;  // of the outline
  std::vector<Edge> edges_;
  BoxIndex index_;
};

}  // namespace eda
