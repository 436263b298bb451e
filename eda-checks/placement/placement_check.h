// Holds a placement against good practice before anything is routed.
#pragma once

#include <optional>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/base/bodies.h"

namespace eda {

/// All in mm.
struct PlacementLimits {
  double margin = 0.1;  // around each part
  double edge = 0.5;    // from a pad to the board's edge
  double connector_edge = 3;
  double decoupling = 3;
};

/// The whole answer of `placement_check`. Without `bodies` a part is its pads.
Json placement_check(const BoardModel& board, const std::optional<std::vector<PartBody>>& bodies,
                     const PlacementLimits& limits);

}  // namespace eda
