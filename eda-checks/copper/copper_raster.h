// One copper layer as a grid of square cells: copper where the middle of a cell lies
// on copper. Areas are estimates whose grain is the cell.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

/// The wanted step, or the smallest with which rasters of so many layers take a bearable amount of memory.
double affordable_step(const Box& area, std::size_t layers, double wanted);

class CopperRaster {
 public:
  /// Without copper. The last cells may reach up to one step beyond the area.
  CopperRaster(const Box& area, double step);

  /// Everything within half the width of the segment a-b; a disc when a = b.
  void paint_stroke(Point a, Point b, double width);
  /// A width x height rectangle, turned about its centre.
  void paint_rect(Point center, double width, double height, double degrees);
  /// What the rings bound by the even-odd rule, so a ring within a ring is a hole. At its left edge the copper may
  /// reach one cell farther than the middles of the cells say.
  void fill_rings(const std::vector<Ring>& rings);
  /// Takes the copper away where `mask`, a raster of the same area, has none.
  void clip(const CopperRaster& mask);

  /// False beyond the grid.
  bool copper_at(Point p) const;
  std::size_t copper_cells() const;
  double copper_area() const { return static_cast<double>(copper_cells()) * step_ * step_; }  // mm2
  double step() const { return step_; }
  /// No line within the area passes more.
  int cells_across() const { return nx_ + ny_; }

 private:
  struct Cells {  // columns i0 to i1 and rows j0 to j1, the last ones not included
    int i0, j0, i1, j1;
  };
  /// The cells that painting looks at for a shape with these bounds.
  Cells cell_range(const Box& bounds) const;
  Point cell_centre(int i, int j) const { return {origin_.x + (i + 0.5) * step_, origin_.y + (j + 0.5) * step_}; }
  char& cell(int i, int j) {
    return cells_[static_cast<std::size_t>(j) * static_cast<std::size_t>(nx_) + static_cast<std::size_t>(i)];
  }

  Point origin_;
  double step_;
  int nx_, ny_;
  std::vector<char> cells_;  // row by row; 1 is copper
};

}  // namespace eda
