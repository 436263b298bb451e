// Groups points that lie close together into boxes.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

class GapRuns {
 public:
  /// `step` is how far apart the points of one track come.
  explicit GapRuns(double step) : slack_(max_number(step, 1)) {}

  void add(Point p);
  /// Boxes more than 1 mm apart, or more than a longer step, in the order of their first points.
  std::vector<Box> merged() const;

 private:
  bool are_close(const Box& a, const Box& b) const;

  double slack_;  // mm
  std::vector<Box> runs_;
  std::size_t last_ = 0;  // the run that grew last: points come along tracks
};

}  // namespace eda
