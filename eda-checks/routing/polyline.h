// Lines of several straight pieces.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

using Polyline = std::vector<Point>;

double polyline_length(const Polyline& line);
/// The direction in a length of 1; (0, 0) for no length.
Point unit_vector(Point direction);
/// Lines that end where another one does are joined to one.
std::vector<Polyline> joined_lines(std::vector<Polyline> lines);
/// Points along the line, `step` from each other also round its corners, and its end.
std::vector<Point> points_along(const Polyline& line, double step);
/// A line beside this one, to the left of its direction for a positive distance.
/// Corners are mitred, very sharp ones only up to 5 distances.
Polyline offset_polyline(const Polyline& line, double distance);

}  // namespace eda
