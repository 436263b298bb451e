// A manufacturing panel: copies of a board side by side, with rails around them.
// Millimetres from the panel's lower-left corner. Rails and tooling holes are made in panelize.cpp, tabs in
// mouse_bites.cpp.
#pragma once

#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/geometry.h"

namespace eda {

struct PanelGrid {
  double board_width, board_height;
  int rows, cols;
  double gap;   // between copies
  double rail;  // the rails' width; 0 for none
};

struct PanelPlan {
  double width, height;
  std::vector<Point> boards;  // each copy's lower-left corner, row by row from the bottom
  std::vector<Point> tooling_holes, fiducials;
};

/// A line that the outline layer gets, or that a router follows.
struct PanelLine {
  Point from, to;
};

struct TabLayout {
  std::vector<PanelLine> lines;  // where the router cuts
  std::vector<Point> holes;      // mouse bites, five for each tab and copy
  int tabs = 0;                  // one between two copies counts for both
  int left_out = 0;              // for which the board's outline has no straight piece
  bool holds = false;            // no copy falls out of the panel
};

/// Cuts the copies free but for tabs along their sides. The rails stand one gap
/// away from the copies. A tab stands only where the board reaches its box, and
/// beside the pads at that edge where there is room.
TabLayout lay_out_tabs(const PanelGrid& grid, const PanelPlan& plan, const BoardModel& board);

}  // namespace eda
