// Where a part stands, as seen from the top: the footprint as the library
// draws it, mirrored left to right for the bottom side, then turned.
#pragma once

#include "eda-checks/base/board_model.h"

namespace eda {

struct PartFrame {
  Point origin;
  double rotation = 0;  // counter-clockwise as seen from the top, on both sides
  bool bottom = false;

  explicit PartFrame(const Component& component);
  /// A point of the board in the coordinates of the footprint.
  Point footprint_point(Point on_board) const;
  double footprint_rotation(double on_board) const;
};

}  // namespace eda
