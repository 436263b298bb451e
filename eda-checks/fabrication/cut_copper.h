// Copper that the fab would drill or mill away.
#pragma once

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

/// {hole, copper}: what a hole without copper of its own goes through. What a footprint does within itself is meant so.
Json copper_at_holes(const BoardModel& board);

/// {from, to, copper}: what a line of the milling layer runs through. A panel's cuts meet no copper.
Json copper_at_milling(const BoardModel& board);

}  // namespace eda
