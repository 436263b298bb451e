/*
 * Finds out which loose lines are slots and turns those that reach into the board into closed
 * rims. loose_lines reads the lines, and find_slots marks them, spreading from one line to the
 * next. board_cuts adds the milled lines, which are slots from the start, and sorts all of them
 * into cutouts and lines across.
 */
#include "eda-checks/base/slots.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <numeric>
#include <utility>

#include "eda-checks/base/box_index.h"
#include "eda-checks/base/records.h"

namespace eda {
namespace {

constexpr double kSameEdge = 0.05;  // mm

double line_distance(Point p, const Ring& line) {
  double least = kFarAway;
  for (const auto& [a, b] : line_pieces(line)) least = min_number(least, point_segment_distance(p, a, b));
  return least;
}

/// A line with a free end is a slot, and then so is one that only meets it. Others meet both ends of the rest, as at a
/// panel's V-cuts and the round corners between them.
void find_slots(const BoardModel& board, std::vector<LooseLine>& lines) {
  const BoxIndex index(lines, [](const LooseLine& line) { return ring_bounds(line.points).grown(kSameEdge); });
  const auto meets_other = [&](std::size_t i, Point end) {
    const auto is_on = [&](const Ring& ring) { return ring_distance(end, ring) < kSameEdge; };
    return is_on(board.outline) || std::ranges::any_of(board.cutouts, is_on) ||
           index.any_near({end.x, end.y, end.x, end.y}, [&](std::size_t j) {
             // A line that is already a slot gives no hold to others; this is what lets the mark
             // spread.
             return j != i && !lines[j].is_slot && line_distance(end, lines[j].points) < kSameEdge;
           });
  };
  std::vector<std::size_t> waiting(lines.size());
  std::iota(waiting.begin(), waiting.end(), 0);
  while (!waiting.empty()) {
    const std::size_t i = waiting.back();
    waiting.pop_back();
    LooseLine& line = lines[i];
    // If A has a free end and B runs from A to the outline, B may pass at first. Once A is a slot,
    // B is queued again, finds its end at A free and becomes one too. A line is marked only once,
    // so the loop ends.
    if (line.is_slot || (meets_other(i, line.points.front()) && meets_other(i, line.points.back()))) continue;
    line.is_slot = true;
    std::ranges::copy(index.near(index[i]), std::back_inserter(waiting));
  }
}

/// Round the line, whose ends are round as well: there on its one side, and back on the other.
Ring rim(Ring line, double width) {
  Ring ring;
  for (int side = 0; side < 2; ++side) {
    double outwards = 0;
    for (std::size_t i = 0; i < line.size(); ++i) {
      // An end takes the direction of its only piece, a point between takes that from its
      // neighbour before to the one after.
      const Point from = line[i > 0 ? i - 1 : 0], to = line[std::min(i + 1, line.size() - 1)];
      outwards = std::atan2(to.y - from.y, to.x - from.x) * (180 / std::numbers::pi) - 90;
      ring.push_back(circle_point(line[i], width / 2, outwards));
    }
    // The cap goes in steps of 15 degrees from one side round to the other. A straight line of two
    // points gets 2 * (2 + 11) = 26 rim points; without a width there are no caps, just 4.
    for (int turn = 15; width > 0 && turn < 180; turn += 15)
      ring.push_back(circle_point(line.back(), width / 2, outwards + turn));
    std::ranges::reverse(line);
  }
  return ring;
}

}  // namespace

std::vector<LooseLine> loose_lines(const BoardModel& board) {
  std::vector<LooseLine> lines;
  for (const Json& record : (*board.json)["looseLines"].items()) {
    const Ring points = json_point_list(record["points"]);
    // find_slots reads both ends, so a line needs two points.
    if (points.size() > 1) lines.push_back({points, record["width"].as_double()});
  }
  find_slots(board, lines);
  return lines;
}

BoardCuts board_cuts(const BoardModel& board) {
  std::vector<LooseLine> lines = loose_lines(board);
  for (const Json& record : (*board.json)["milledLines"].items())
    lines.push_back({json_point_list(record["points"]), record["width"].as_double(), true});
  // Only the line's points are tested, so a slot with both ends on the outline and none between
  // counts as across.
  const auto is_within = [&](Point end) {
    return point_in_polygon(end, board.outline) && ring_distance(end, board.outline) > kSameEdge;
  };
  BoardCuts cuts{board.cutouts, {}};
  for (const LooseLine& line : lines) {
    if (line.is_slot && std::ranges::any_of(line.points, is_within))
      cuts.cutouts.push_back(rim(line.points, line.width));
    else
      cuts.across.push_back(line.points);
  }
  return cuts;
}

}  // namespace eda
