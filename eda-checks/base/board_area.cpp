/*
 * Tells whether points, segments and boxes fit on a board. The constructor gathers outline,
 * cutouts and drawn lines as edges and indexes their boxes, so that distance queries look only at
 * edges nearby, while contains tests the rings themselves. The board is kept by reference and must
 * outlive this object.
 */
#include "eda-checks/base/board_area.h"

namespace eda {

// index_ is built from edges_, so edges_ must stay declared before it. Boxes grown by the reach
// spare a search from knowing the drawn widths.
BoardArea::BoardArea(const BoardModel& board)
    : board_(board),
      bounds_(ring_bounds(board.outline)),
      edges_(edges_of(board)),
      index_(edges_, [](const Edge& edge) { return segment_box(edge.a, edge.b).grown(edge.reach); }) {}

std::vector<BoardArea::Edge> BoardArea::edges_of(const BoardModel& board) {
  std::vector<Edge> edges;
  const auto add_ring = [&](const Ring& ring) {
    for (const auto& [a, b] : ring_sides(ring)) edges.push_back({a, b});
  };
  add_ring(board.outline);
  for (const Ring& cutout : board.cutouts) add_ring(cutout);
  for (const OutlineLine& line : board.outline_lines) edges.push_back({line.start, line.end, line.width / 2});
  return edges;
}

bool BoardArea::contains(Point p) const {
  if (rect_gap(bounds_, Box{p.x, p.y, p.x, p.y}) > 0) return false;
  const auto holds_point = [&](const Ring& ring) { return point_in_polygon(p, ring); };
  return holds_point(board_.outline) && std::ranges::none_of(board_.cutouts, holds_point);
}

bool BoardArea::is_clear_of_edges(Point a, Point b, double distance) const {
  return !index_.any_near(segment_box(a, b).grown(max_number(distance, 0)), [&](std::size_t i) {
    const Edge& edge = edges_[i];
    // For a distance of 0.2 and a line drawn 0.1 wide, 0.25 to its middle is enough; the tolerance
    // lets exactly that pass despite rounding.
    return segment_distance(a, b, edge.a, edge.b) < distance + edge.reach - kGapTolerance;
  });
}

bool BoardArea::holds(Point a, Point b, double distance) const {
  // With a distance within the tolerance, a segment across a thin edge still counts as clear,
  // which is why b is then tested by itself.
  if (!is_clear_of_edges(a, b, distance) || !contains(a)) return false;
  // A line that meets no edge lies on one side of them all.
  return distance > kGapTolerance || contains(b);
}

bool BoardArea::has_room_for(const Box& box, double distance) const {
  if (board_.outline.size() < 3) return true;
  // The centre can speak for the whole box because an edge that runs through the box fails the
  // test below.
  if (!contains(box.center())) return false;
  // A box that only touches an edge is still on the board.
  const CopperShape inner = CopperShape::polygon(box_ring(box.grown(-kGapTolerance)));
  const double least = max_number(distance, 0);
  return !index_.any_near(box.grown(least), [&](std::size_t i) {
    const Edge& edge = edges_[i];
    return probe_segment_distance(inner, edge.a, edge.b) <= least + edge.reach;
  });
}

}  // namespace eda
