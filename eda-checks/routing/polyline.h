// Lines of several straight pieces.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

using Polyline = std::vector<Point>;

double polyline_length(const Polyline& line);
/// The direction in a length of 1; (0, 0) for no length.
Point unit_vector(Point direction);
/// A line beside this one, to the left of its direction for a positive distance.
/// Corners are mitred, very sharp ones only up to 5 distances.
Polyline offset_polyline(const Polyline& line, double distance);

}  // namespace eda
