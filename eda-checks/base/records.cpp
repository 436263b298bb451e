/*
 * Turns loosely typed JSON values into points, rings and boxes; an entry that can't be read
 * becomes a coordinate of 0 and keeps its place in a ring.
 */
#include "eda-checks/base/records.h"

namespace eda {

const std::string& record_net(const Json& record) { return record["net"].as_text(); }

Point json_xy(const Json& value) { return {value[0].as_double(), value[1].as_double()}; }

Ring json_point_list(const Json& value) {
  Ring points;
  points.reserve(value.items().size());
  for (const Json& item : value.items()) points.push_back(json_xy(item));
  return points;
}

Point record_point(const Json& value) { return {value["x"].as_double(), value["y"].as_double()}; }

Point record_middle(const Json& component) {
  return component["middle"].is_array() ? json_xy(component["middle"]) : record_point(component);
}

std::optional<Box> silk_box(const Json& value) {
  if (value.items().size() != 4) return std::nullopt;
  const Point a = json_xy(value), b{value[2].as_double(), value[3].as_double()};
  // The corners may come in any order: [5, 1, 2, 4] gives the box from (2, 1) to (5, 4).
  return Box{min_number(a.x, b.x), min_number(a.y, b.y), max_number(a.x, b.x), max_number(a.y, b.y)};
}

}  // namespace eda
