/*
 * Sorts boxes into a square grid over their common bounds, so that a search tests only the boxes
 * in the cells under an area. Boxes that are far out or fill too many cells stay in a separate
 * list that is searched each time. Boxes and areas get their cells by the same rising function, so
 * a box in the grid that touches an area shares a cell with it.
 */
#include "eda-checks/base/box_index.h"

#include <algorithm>

namespace eda {
namespace {

constexpr long long kMostCellsOfOneBox = 64;
constexpr int kLongestSide = 256;

/// One box far out must not make the cells as large as the whole board.
bool is_on_a_board(const Box& box) {
  constexpr double kLargestMm = 10000;
  const auto fits = [](double c) { return std::abs(c) <= kLargestMm; };  // not NaN either
  return fits(box.x0) && fits(box.y0) && fits(box.x1) && fits(box.y1);
}

int cell_number(double value, double from, double to, int side) {
  // Bounds without extent would divide by zero, and NaN can't be cast to a cell.
  if (!(to > from) || std::isnan(value)) return 0;
  // Clamping keeps the far edge inside: from 0 to 10 with 4 cells, 5 falls in cell 2 and 10 in
  // cell 3 instead of 4.
  return static_cast<int>(std::clamp((value - from) / (to - from) * side, 0.0, side - 1.0));
}

}  // namespace

BoxIndex::BoxIndex(std::vector<Box> boxes) : boxes_(std::move(boxes)) {
  for (const Box& box : boxes_) {
    if (is_on_a_board(box)) bounds_ = joined(bounds_, box);
  }
  // About one cell for each box: 100 boxes give 10 x 10 cells. Bounds and side must be final
  // before the first call of cells_of.
  side_ = std::clamp(static_cast<int>(std::sqrt(static_cast<double>(boxes_.size()))), 1, kLongestSide);
  grid_.resize(static_cast<std::size_t>(side_) * static_cast<std::size_t>(side_));
  for (std::size_t i = 0; i < boxes_.size(); ++i) {
    const Cells cells = cells_of(boxes_[i]);
    if (!is_on_a_board(boxes_[i]) || cells.count() > kMostCellsOfOneBox) {
      large_.push_back(i);
      continue;
    }
    for (int y = cells.y0; y <= cells.y1; ++y) {
      for (int x = cells.x0; x <= cells.x1; ++x) {
        grid_[static_cast<std::size_t>(y * side_ + x)].push_back(i);
      }
    }
  }
}

BoxIndex::Cells BoxIndex::cells_of(const Box& box) const {
  return {cell_number(box.x0, bounds_.x0, bounds_.x1, side_), cell_number(box.y0, bounds_.y0, bounds_.y1, side_),
          cell_number(box.x1, bounds_.x0, bounds_.x1, side_), cell_number(box.y1, bounds_.y0, bounds_.y1, side_)};
}

bool BoxIndex::touches(std::size_t i, const Box& area) const {
  const Box& box = boxes_[i];
  return box.x1 >= area.x0 && area.x1 >= box.x0 && box.y1 >= area.y0 && area.y1 >= box.y0;
}

std::vector<std::size_t> BoxIndex::near(const Box& area) const {
  std::vector<std::size_t> found;
  const auto add_touching = [&](const std::vector<std::size_t>& candidates) {
    for (const std::size_t i : candidates) {
      if (touches(i, area)) found.push_back(i);
    }
  };
  add_touching(large_);
  const Cells cells = cells_of(area);
  for (int y = cells.y0; y <= cells.y1; ++y) {
    for (int x = cells.x0; x <= cells.x1; ++x) add_touching(cell(x, y));
  }
  std::ranges::sort(found);
  // A box that spans several cells was found once in each of them; unique needs the sorted order.
  found.erase(std::unique(found.begin(), found.end()), found.end());
  return found;
}

bool BoxIndex::overlaps(const Box& area) const {
  return any_near(area, [&](int i) { return rects_overlap((*this)[i], area); });
}

}  // namespace eda
