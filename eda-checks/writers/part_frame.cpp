#include "eda-checks/writers/part_frame.h"

namespace eda {

// The board model looks at a part on the bottom from below, so its rotation counts clockwise.
PartFrame::PartFrame(const Component& component)
    : origin(component.at),
      rotation(component.bottom ? within_turn(-component.rotation) : component.rotation),
      bottom(component.bottom) {}

Point PartFrame::footprint_point(Point on_board) const {
  const Point p = turned({on_board.x - origin.x, on_board.y - origin.y}, -rotation);
  return {bottom ? -p.x : p.x, p.y};
}

double PartFrame::footprint_rotation(double on_board) const {
  const double turn = within_turn(on_board - rotation);
  return bottom ? within_turn(360 - turn) : turn;
}

}  // namespace eda
