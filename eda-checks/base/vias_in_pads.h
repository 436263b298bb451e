// Vias in the pads of parts: an open one draws the solder away.
#pragma once

#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

inline constexpr std::string_view kViaInPadNote =
    "via-in-pad needs filled and capped vias (IPC-4761 type VII) from the fab";

/// In mm2. What is larger on this part takes its heat, and means its vias. `surface` are its pads without holes.
double largest_lead_area(const std::vector<const Pad*>& surface);

/// The labels of those that may lack solder then: small ones of parts that the fab places, with paste.
Json leads_with_open_vias(const BoardModel& board);

}  // namespace eda
