// Finds the boxes near a place without looking at all of them.
#pragma once

#include <algorithm>
#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

class BoxIndex {
 public:
  explicit BoxIndex(std::vector<Box> boxes);
  /// Of the items' boxes: `box_of` gives that of each.
  template <typename Items, typename BoxOf>
  BoxIndex(const Items& items, BoxOf box_of) : BoxIndex(boxes_of(items, box_of)) {}

  /// The numbers of the boxes that overlap or touch `area`, in ascending order,
  /// so that a search finds things in the same order as a plain loop.
  std::vector<std::size_t> near(const Box& area) const;
  /// Whether any box overlaps `area`; touching is not enough.
  bool overlaps(const Box& area) const;
  /// Whether `test` holds for any box that overlaps or touches `area`. Quicker than
  /// `near`: the boxes come in no order, and some of them twice.
  template <typename Test>
  bool any_near(const Box& area, Test test) const;
  const Box& operator[](std::size_t i) const { return boxes_[i]; }

 private:
  struct Cells {
    int x0, y0, x1, y1;

    long long count() const { return (x1 - x0 + 1LL) * (y1 - y0 + 1); }
  };
  template <typename Items, typename BoxOf>
  static std::vector<Box> boxes_of(const Items& items, BoxOf box_of) {
    std::vector<Box> boxes;
    boxes.reserve(items.size());
    for (const auto& item : items) boxes.push_back(box_of(item));
    return boxes;
  }
  Cells cells_of(const Box& box) const;
  const std::vector<std::size_t>& cell(int x, int y) const { return grid_[static_cast<std::size_t>(y * side_ + x)]; }
  bool touches(std::size_t i, const Box& area) const;

  std::vector<Box> boxes_;
  Box bounds_ = kNoBox;
  int side_ = 1;                                // the grid has side x side cells
  std::vector<std::vector<std::size_t>> grid_;  // the boxes in each cell
  std::vector<std::size_t> large_;              // boxes that would fill too many cells
};

template <typename Test>
bool BoxIndex::any_near(const Box& area, Test test) const {
  const auto any_of = [&](const std::vector<std::size_t>& candidates) {
    return std::ranges::any_of(candidates, [&](std::size_t i) { return touches(i, area) && test(i); });
  };
  if (any_of(large_)) return true;
  const Cells cells = cells_of(area);
  for (int y = cells.y0; y <= cells.y1; ++y) {
    for (int x = cells.x0; x <= cells.x1; ++x) {
      if (any_of(cell(x, y))) return true;
    }
  }
  return false;
}

}  // namespace eda
