// Lines on the edge's layer, and on the milling layer, that close nothing. The fab cuts along them all the same.
#pragma once

#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

struct LooseLine {
  Ring points;
  double width = 0;
  bool is_slot = false;  // the fab mills it as wide as it is drawn
};

/// Those of the edge's layer.
std::vector<LooseLine> loose_lines(const BoardModel& board);

/// What a file of the board needs besides its outline.
struct BoardCuts {
  std::vector<Ring> cutouts;  // with the rims of slots that are drawn as one line
  std::vector<Ring> across;   // other lines, such as a panel's V-cuts
};
BoardCuts board_cuts(const BoardModel& board);

}  // namespace eda
