// Groups points that lie close together into boxes.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

class GapRuns {
 public:
  void add(Point p);
  /// Boxes more than 1 mm apart, in the order of their first points.
  std::vector<Box> merged() const;

 private:
  std::vector<Box> runs_;
  std::size_t last_ = 0;  // the run that grew last: points come along tracks
};

}  // namespace eda
