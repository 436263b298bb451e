// One number and a letter for a placement, with the reasons behind them.
#pragma once

#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/base/parts.h"

namespace eda {

/// {score, grade, deductions, connectorsOffEdge, decouplingFar, ratsnest}. The
/// caller counts the parts that overlap and those that leave the board; the
/// board must have an outline. Limits in mm.
Json placement_score(const BoardModel& board, const std::vector<PartBox>& parts, std::size_t overlaps,
                     std::size_t off_edge, double connector_limit, double decoupling_limit);

}  // namespace eda
