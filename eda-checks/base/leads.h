// Leads of through-hole parts, where they come out on the other side of the board.
#pragma once

#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/bodies.h"

namespace eda {

/// Each lead as a body of the side on which it comes out. A part without a body has leads of `usual_length`; of
/// 0 it has none.
std::vector<PartBody> leads_past_board(const BoardModel& board, const std::vector<PartBody>& bodies,
                                       double usual_length);

}  // namespace eda
