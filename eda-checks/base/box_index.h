// Finds the boxes near a place without looking at all of them.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

class BoxIndex {
 public:
  explicit BoxIndex(std::vector<Box> boxes);

  /// The numbers of the boxes that overlap or touch `area`, in ascending order,
  /// so that a search finds things in the same order as a plain loop.
  std::vector<int> near(const Box& area) const;
  /// Whether any box overlaps `area`; touching is not enough.
  bool overlaps(const Box& area) const;
  const Box& operator[](int i) const { return boxes_[static_cast<std::size_t>(i)]; }

 private:
  struct Cells {
    int x0, y0, x1, y1;

    long long count() const { return (x1 - x0 + 1LL) * (y1 - y0 + 1); }
  };
  Cells cells_of(const Box& box) const;
  const std::vector<int>& cell(int x, int y) const { return grid_[static_cast<std::size_t>(y * side_ + x)]; }
  bool touches(int i, const Box& area) const;

  std::vector<Box> boxes_;
  Box bounds_ = kNoBox;
  int side_ = 1;                        // the grid has side x side cells
  std::vector<std::vector<int>> grid_;  // the boxes in each cell
  std::vector<int> large_;              // boxes that would fill too many cells
};

}  // namespace eda
