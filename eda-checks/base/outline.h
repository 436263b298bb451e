// The board's edge, as the board model tells it: `outlineEdges` with real arcs,
// else `outline` with the arcs already sampled.
#pragma once

#include <optional>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// Checks use `BoardModel::outline`. Fewer than 3 points: the board has no outline.
Ring board_outline_polygon(const Json& board);
/// What lies on the edge, as a castellated pad does, is on the board.
bool is_within_outline(Point p, const Ring& outline);
/// Nothing when there is no point at all.
std::optional<Box> board_outline_bbox(const Json& board);

/// The arc's sweep in degrees: a full circle when both angles are equal.
double outline_arc_sweep(const Json& edge);
/// An arc's angles always run counter-clockwise; an edge walked from its
/// `start` to its `end` may run the other way.
bool outline_arc_is_clockwise(const Json& edge);

}  // namespace eda
