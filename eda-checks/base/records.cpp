#include "eda-checks/base/records.h"

#include <algorithm>

#include "core/base/members.h"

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

std::optional<Box> silk_box(const Json& value) {
  if (value.items().size() != 4) return std::nullopt;
  const Point a = json_xy(value), b{value[2].as_double(), value[3].as_double()};
  return Box{min_number(a.x, b.x), min_number(a.y, b.y), max_number(a.x, b.x), max_number(a.y, b.y)};
}

const Json* find_by_ref(const Json::Array& records, std::string_view ref) {
  const auto found = std::find_if(records.begin(), records.end(), [&](const Json& record) {
    return record["ref"].is_text() && record["ref"].as_text() == ref;
  });
  return found == records.end() ? nullptr : &*found;
}

std::optional<std::string> opt_text_member(const Json& record, std::string_view key) {
  const Json& value = record[key];
  if (!value.is_text()) return std::nullopt;
  return value.as_text();
}

std::optional<std::vector<std::string>> text_list(const Json& value) {
  return value.is_array() ? std::optional(text_items(value)) : std::nullopt;
}

std::optional<double> arg_number_opt(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_number()) return std::nullopt;
  return value.as_double();
}

}  // namespace eda
