/*
 * Rasterizes strokes, rectangles and rings into a grid of bytes, then clips, counts and samples
 * it. Each painting method narrows its work with cell_range and sets cells to 1, so overlapping
 * shapes count once and their order doesn't matter. Only clip takes copper away, so it belongs
 * after the painting. cell() doesn't check its indices: the clamping in cell_range keeps the
 * writes within the grid.
 */
#include "eda-checks/copper/copper_raster.h"

#include <algorithm>
#include <utility>

namespace eda {
namespace {

constexpr double kMostCells = 64e6;    // of all layers together, one byte each
constexpr double kMostAcross = 65536;  // cells along one side

/// The whole cells in a length, from 0 to `most`; NaN counts as 0.
int whole_cells(double cells, int most) { return cells > 0 ? static_cast<int>(std::min(cells, 1.0 * most)) : 0; }

int cells_along(double length, double step) { return std::max(1, whole_cells(std::ceil(length / step), 1 << 30)); }

/// From p to the nearest point of the segment a-b, squared.
double squared_distance(Point p, Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y, squared_length = dx * dx + dy * dy;
  double t = 0;
  // A segment of no length keeps t at 0, which avoids 0 / 0 and measures to the point a.
  if (squared_length > 0) t = std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / squared_length, 0.0, 1.0);
  const double x = p.x - (a.x + t * dx), y = p.y - (a.y + t * dy);
  return x * x + y * y;
}

/// The part of the segment a-b between two heights, or its nearer end.
std::pair<Point, Point> between_heights(Point a, Point b, double low, double high) {
  const double dy = b.y - a.y;
  if (dy == 0) return {a, b};
  const auto at_height = [&](double y) {
    const double t = std::clamp((y - a.y) / dy, 0.0, 1.0);
    return Point{a.x + t * (b.x - a.x), a.y + t * dy};
  };
  return {at_height(low), at_height(high)};
}

}  // namespace

double affordable_step(const Box& area, std::size_t layers, double wanted) {
  // The count grows with the inverse square of the step, hence the root below. 400 x 400 mm with 5
  // rasters is 800000 cells at 1 mm, and the root of 800000 / 64e6 is about 0.112, so a wanted 0.1
  // mm is raised to that.
  const double cells_at_1_mm = area.width() * area.height() * static_cast<double>(layers);
  const double longest_side = max_number(area.width(), area.height());
  return max_number(wanted, max_number(std::sqrt(cells_at_1_mm / kMostCells), longest_side / kMostAcross));
}

CopperRaster::CopperRaster(const Box& area, double step)
    : origin_{area.x0, area.y0},
      step_(step),
      nx_(cells_along(area.width(), step)),
      ny_(cells_along(area.height(), step)),
      cells_(static_cast<std::size_t>(nx_) * static_cast<std::size_t>(ny_)) {}

// Cell i has its centre at i + 0.5 steps, hence the halves. Bounds from 2.2 to 4.7 steps give
// columns 1 to 4: the last is exact, the first may lie one cell early because the fraction is cut
// off.
CopperRaster::Cells CopperRaster::cell_range(const Box& bounds) const {
  return {
      whole_cells((bounds.x0 - origin_.x) / step_ - 0.5, nx_), whole_cells((bounds.y0 - origin_.y) / step_ - 0.5, ny_),
      whole_cells((bounds.x1 - origin_.x) / step_ + 0.5, nx_), whole_cells((bounds.y1 - origin_.y) / step_ + 0.5, ny_)};
}

void CopperRaster::paint_stroke(Point a, Point b, double width) {
  const double h = width / 2;
  const Cells rows = cell_range(segment_box(a, b).grown(h));
  for (int j = rows.j0; j < rows.j1; ++j) {
    // Only the cells near this row's piece of the stroke: a long slanting one has large bounds.
    const double y = cell_centre(0, j).y;
    const auto [from, to] = between_heights(a, b, y - h, y + h);
    const Cells row = cell_range(segment_box(from, to).grown(h + step_));
    for (int i = row.i0; i < row.i1; ++i) {
      if (squared_distance(cell_centre(i, j), a, b) <= h * h) cell(i, j) = 1;
    }
  }
}

void CopperRaster::paint_rect(Point center, double width, double height, double degrees) {
  const double c = std::cos(radians(degrees)), s = std::sin(radians(degrees));
  // Half the diagonal reaches the corners at any angle.
  const Cells range = cell_range(segment_box(center, center).grown(std::hypot(width, height) / 2));
  for (int j = range.j0; j < range.j1; ++j) {
    for (int i = range.i0; i < range.i1; ++i) {
      const Point p = cell_centre(i, j);
      const double dx = p.x - center.x, dy = p.y - center.y;
      // Turns the offset back into the rectangle's own axes, where the test is two plain
      // comparisons.
      if (std::abs(dx * c + dy * s) <= width / 2 && std::abs(dy * c - dx * s) <= height / 2) cell(i, j) = 1;
    }
  }
}

void CopperRaster::fill_rings(const std::vector<Ring>& rings) {
  std::vector<std::pair<int, double>> crossings;  // row and x
  for (const Ring& ring : rings) {
    for (const auto& [a, b] : ring_sides(ring)) {
      const Cells rows = cell_range(segment_box(a, b));
      for (int j = rows.j0; j < rows.j1; ++j) {
        const double y = cell_centre(0, j).y;
        // A height equal to an end counts as above it, so a corner shared by two sides isn't
        // crossed twice on the way through. Level sides drop out here, which keeps the division
        // below from dividing by zero.
        if ((y >= a.y) == (y >= b.y)) continue;
        const double x = a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y);
        // NaN has no place in an order, and the sort below needs one.
        if (!std::isnan(x)) crossings.emplace_back(j, x);
      }
    }
  }
  std::ranges::sort(crossings);
  // Along a row the rings are entered and left in turn.
  std::size_t k = 0;
  while (k + 1 < crossings.size()) {
    const auto [row, from] = crossings[k];
    const auto [next_row, to] = crossings[k + 1];
    if (next_row != row) {  // an entry without its exit
      ++k;
      continue;
    }
    // Only the columns of this range are used; the row is already known, so the heights are
    // dummies.
    const Cells span = cell_range({from, 0, to, 0});
    for (int i = span.i0; i < span.i1; ++i) cell(i, row) = 1;
    k += 2;
  }
}

// Works cell by cell without comparing sizes, so both rasters must come from the same area and
// step.
void CopperRaster::clip(const CopperRaster& mask) {
  std::transform(cells_.begin(), cells_.end(), mask.cells_.begin(), cells_.begin(),
                 [](char copper, char inside) { return static_cast<char>(copper & inside); });
}

bool CopperRaster::copper_at(Point p) const {
  const double u = (p.x - origin_.x) / step_, v = (p.y - origin_.y) / step_;
  // Written as a negation so that NaN coordinates also answer false, before the casts below.
  if (!(u >= 0 && v >= 0 && u < nx_ && v < ny_)) return false;
  return cells_[static_cast<std::size_t>(v) * static_cast<std::size_t>(nx_) + static_cast<std::size_t>(u)] != 0;
}

std::size_t CopperRaster::copper_cells() const { return static_cast<std::size_t>(std::ranges::count(cells_, 1)); }

}  // namespace eda
