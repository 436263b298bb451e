#include "eda-checks/routing/via_plan.h"

#include "core/base/arguments.h"
#include "eda-checks/base/design_rules.h"

namespace eda {

Json PlannedVia::record() const { return Json::object({{"sizeMm", size}, {"drillMm", drill}, {"from", from}}); }

PlannedVia resolve_via_size(const CheckInput& input) {
  const Json& args = input.args();
  const std::optional<ViaSize> rule = rules_via_size(engine_rules(input));
  return {exact_number(args, "size", rule ? rule->size : 0.6), exact_number(args, "drill", rule ? rule->drill : 0.3),
          args.contains("size") ? "size/drill"
          : rule                ? "the board's via rule"
                                : "default 0.6/0.3"};
}

void require_size(const PlannedVia& via) {
  if (!(via.drill > 0)) refuse("bad_args", "drill must be above 0");
  if (!(via.drill < via.size)) refuse("bad_args", "drill must be smaller than size");
}

Json build_place_vias_plan(const std::string& net, const std::vector<Point>& points, const PlannedVia& via) {
  Json vias = Json::array();
  for (const Point p : points) {
    vias.push_back(Json::object({{"net", net}, {"x", p.x}, {"y", p.y}, {"size", via.size}, {"drill", via.drill}}));
  }
  return Json::object({{"verb", "place_vias"}, {"args", Json::object({{"vias", vias}})}});
}

}  // namespace eda
