// Designators that are printed over pads.
#pragma once

#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/silk_labels.h"

namespace eda {

/// {ref, pad} for each part whose shown designator touches a pad on its side, with the first such pad of any part.
/// `clearance` in mm.
Json designators_on_pads(const std::vector<const SilkPart*>& parts, const BoardModel& board, double clearance);

}  // namespace eda
