// What lies at the board's edge, over it or beside it.
#pragma once

#include <set>
#include <string>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

/// Adds `edgeClearance` {KIND, at, mm}, the copper that comes nearest to the edge, a cutout or a slot; `poursAtEdge`
/// and `poursWithoutCopper`, each [{net, layer}]; `partsOffBoard`, the designators of fitted parts with a pad beside
/// the board; `holesOffBoard` [{hole}], the screws' holes beside the board or through its edge; and `castellatedParts`,
/// if the edge halves the plated holes of any. Nothing for an open edge, which doesn't tell what lies within it; and no
/// `poursWithoutCopper` where nothing was poured yet.
void measure_edge(const BoardModel& board, const Json::Array& pours, Json& measured);

/// The designators of those with a plated hole that the edge halves: such edges are copper of the board itself.
std::set<std::string> castellated_parts(const BoardModel& board);

}  // namespace eda
