/*
 * Settles the size of a planned via and writes planned vias as a place_vias step. resolve_via_size
 * refuses a size that fails its two checks at the end, so what it returns can go straight into
 * build_place_vias_plan.
 */
#include "eda-checks/routing/via_plan.h"

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/clearances.h"
#include "eda-checks/base/design_rules.h"

namespace eda {

Json PlannedVia::record() const { return Json::object({{"sizeMm", size}, {"drillMm", drill}, {"from", from}}); }

PlannedVia resolve_via_size(const CheckInput& input, std::string_view net, const std::string& size_arg,
                            const std::string& drill_arg) {
  const Json& args = input.args();
  const std::optional<ViaSize> rule = rules_via_size(engine_rules(input));
  ViaSize usual = rule.value_or(ViaSize{0.6, 0.3});
  const double of_class = least_of_class(input, net, "drillMm");
  // The class counts only when its drill is the larger one: 0.25 against a usual 0.3 changes
  // nothing, while 0.4 replaces it, and via_rings then works out the size again for that drill.
  const bool is_of_class = of_class > usual.drill;
  if (is_of_class) usual = {via_rings(input, usual.size, of_class).outer, of_class};
  const PlannedVia via{exact_number(args, size_arg, usual.size), exact_number(args, drill_arg, usual.drill),
                       args.contains(size_arg) ? size_arg + "/" + drill_arg
                       : is_of_class           ? "its net class"
                       : rule                  ? "the board's via rule"
                                               : "default 0.6/0.3"};
  // Negated so that a value that is not a number is refused too. The next check also turns down a
  // drill as wide as the via, which would leave no ring.
  if (!(via.drill > 0)) refuse("bad_args", drill_arg + " must be above 0");
  if (!(via.drill < via.size)) refuse("bad_args", fill("{} must be smaller than {}", {drill_arg, size_arg}));
  return via;
}

Json build_place_vias_plan(const std::string& net, const std::vector<Point>& points, const PlannedVia& via) {
  Json vias = Json::array();
  for (const Point p : points) {
    vias.push_back(Json::object({{"net", net}, {"x", p.x}, {"y", p.y}, {"size", via.size}, {"drill", via.drill}}));
  }
  return Json::object({{"verb", "place_vias"}, {"args", Json::object({{"vias", vias}})}});
}

}  // namespace eda
