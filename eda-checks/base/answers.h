// Pieces of answers that several checks build.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// {x, y, layer}: a point of a planned track or via.
Json route_point(Point p, std::string_view layer);
/// [x, y]
Json point_pair(Point p);
/// [x0, y0, x1, y1]
Json box_json(const Box& box);

/// The records of a list that name one of these designators as `ref` or among their `parts`.
Json entries_touching_refs(const Json::Array& entries, const std::vector<std::string>& refs);

/// The first record of this `side`; null when there is none.
Json first_of_side(const Json::Array& records, std::string_view side);

/// The upper of the two middle values for an even count; nothing for no values.
std::optional<double> median_value(std::vector<double> values);

}  // namespace eda
