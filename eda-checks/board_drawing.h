// The board as a person sees it from above.
#pragma once

#include <string>

#include "eda-checks/base/board_model.h"

namespace eda {

/// An SVG element, cut to the outline: copper, pads and holes of the top side, and the parts' designators.
/// Empty for a board without an outline.
std::string board_drawing(const BoardModel& board);

}  // namespace eda
