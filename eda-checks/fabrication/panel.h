// A manufacturing panel: copies of a board side by side, with rails around them.
// Millimetres from the panel's lower-left corner.
#pragma once

#include <vector>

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
};

/// Cuts the copies free but for tabs along their sides. The rails stand one gap
/// away from the copies.
TabLayout lay_out_tabs(const PanelGrid& grid, const PanelPlan& plan);

}  // namespace eda
