/*
 * Turns geometry into rounded JSON and picks records out of JSON lists for the checks' answers;
 * the functions share no state and leave the caller's data as it is.
 */
#include "eda-checks/base/answers.h"

#include <algorithm>

namespace eda {
namespace {

bool is_listed(const Json& ref, const std::vector<std::string>& refs) {
  // The type is tested first, so that a designator that isn't text matches nothing.
  return ref.is_text() && std::ranges::find(refs, ref.as_text()) != refs.end();
}

}  // namespace

Json route_point(Point p, std::string_view layer) {
  return Json::object({{"x", round_mm(p.x)}, {"y", round_mm(p.y)}, {"layer", layer}});
}

Json point_pair(Point p) { return Json::array({round_mm(p.x), round_mm(p.y)}); }

Json box_json(const Box& box) {
  return Json::array({round_mm(box.x0), round_mm(box.y0), round_mm(box.x1), round_mm(box.y1)});
}

Json entries_touching_refs(const Json::Array& entries, const std::vector<std::string>& refs) {
  Json touching = Json::array();
  for (const Json& entry : entries) {
    const Json::Array& parts = entry["parts"].items();
    if (is_listed(entry["ref"], refs) ||
        std::ranges::any_of(parts, [&](const Json& part) { return is_listed(part, refs); })) {
      // An entry goes in once, in list order, even when its ref and several of its parts match.
      touching.push_back(entry);
    }
  }
  return touching;
}

Json first_of_side(const Json::Array& records, std::string_view side) {
  for (const Json& record : records) {
    if (record["side"].is_text() && record["side"].as_text() == side) return record;
  }
  return Json();
}

std::optional<double> median_value(std::vector<double> values) {
  if (values.empty()) return std::nullopt;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  // Only the middle element needs its sorted place: 4, 1, 3, 2 gives index 2, which then holds 3.
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

}  // namespace eda
