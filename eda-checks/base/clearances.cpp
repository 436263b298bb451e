/*
 * Works out from the design rules how much distance and copper new tracks and vias need. A
 * clearance is the larger of two table entries, one by the kinds of copper and one by the classes
 * of the nets. The widest entry is kept beside the tables as the reach for searches, so whatever
 * changes a table has to bring it up to date. The functions at the end answer single questions
 * straight from the rules.
 */
#include "eda-checks/base/clearances.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/design_rules.h"

namespace eda {
namespace {

constexpr double kLeastHoleWall = 0.2;  // drills break through less

const Json& copper_rules(const CheckInput& input) { return engine_companion(input, "rules"); }

std::optional<std::size_t> kind_number(const Json& name) {
  // In the order of CopperKind, whose values index the same table.
  constexpr std::array<std::string_view, 3> kNames{"wire", "pad", "via"};
  const auto found = std::ranges::find(kNames, name.as_text());
  return found == kNames.end() ? std::nullopt : std::optional<std::size_t>(found - kNames.begin());
}

/// A ring in proportion to the hole, within limits; nothing when the rules don't tell.
std::optional<double> ringed(const Json& rule, double drill) {
  if (!rule.is_object()) return std::nullopt;
  // With a ratio of 0.25, a least of 0.15 and a drill of 0.4, the ring of 0.1 is raised to 0.15
  // and the diameter becomes 0.7. Without `mostMm` there is in effect no upper limit.
  const double ring = min_number(max_number(rule["ratio"].as_double() * drill, rule["leastMm"].as_double()),
                                 rule["mostMm"].as_double(kFarAway));
  return drill + 2 * ring;
}

}  // namespace

Clearances::Clearances(double mm) {
  for (auto& row : by_kinds_) row.fill(mm);
  widest_ = mm;
}

Clearances::Clearances(const CheckInput& input, const BoardModel& board, double fallback) {
  for (auto& row : by_kinds_) row.fill(rules_clearance_mm(engine_rules(input)).value_or(fallback));
  for (const Json& rule : copper_rules(input)["clearances"].items()) {
    const auto a = kind_number(rule["between"][0]), b = kind_number(rule["between"][1]);
    // Replaces the general distance, even by a smaller one, and fills both orders of the pair.
    if (a && b) by_kinds_[*a][*b] = by_kinds_[*b][*a] = rule["mm"].as_double();
  }
  read_classes(copper_rules(input)["classes"].items(), board);
  // Has to come last and also runs with 0, because it is what sets the widest distance from both
  // tables.
  raise_to(max_number(exact_number(input.args(), "clearanceMm", 0), exact_number(input.args(), "clearance", 0)));
}

void Clearances::raise_to(double mm) {
  for (auto& row : by_kinds_) {
    for (double& distance : row) distance = max_number(distance, mm);
    widest_ = max_number(widest_, *std::ranges::max_element(row));
  }
  for (const auto& row : by_classes_) widest_ = max_number(widest_, *std::ranges::max_element(row));
}

void Clearances::read_classes(const Json::Array& classes, const BoardModel& board) {
  // The table then keeps its single entry of 0, and the kinds alone decide.
  if (classes.empty()) return;
  class_of_net_.resize(static_cast<std::size_t>(board.nets.size()));
  by_classes_.assign(classes.size(), std::vector<double>(classes.size()));
  for (std::size_t i = 0; i < classes.size(); ++i) {
    for (const Json& net : classes[i]["nets"].items()) {
      const NameId id = board.nets.find(net.as_text());
      // Nets that no class lists keep class 0, the default; names that the board doesn't know are
      // passed over.
      if (id > 0) class_of_net_[static_cast<std::size_t>(id)] = i;
    }
    for (std::size_t k = 0; k < classes.size(); ++k) by_classes_[i][k] = classes[i]["apartMm"][k].as_double();
  }
}

double least_of_class(const CheckInput& input, std::string_view net, const char* size) {
  for (const Json& net_class : copper_rules(input)["classes"].items()) {
    const Json::Array& nets = net_class["nets"].items();
    const auto is_net = [&](const Json& name) { return ascii_iequals(name.as_text(), net); };
    if (std::ranges::any_of(nets, is_net)) return net_class[size].as_double();
  }
  return 0;
}

double edge_clearance(const CheckInput& input, double fallback) {
  const double of_board = copper_rules(input)["edgeMm"].as_double();
  // A distance that was asked for sets the fallback aside, but not the rules: 0.2 asked with 0.3
  // in the rules gives 0.3.
  if (const auto asked = exact_number(input.args(), "edgeClearanceMm")) return max_number(*asked, of_board);
  return of_board > 0 ? of_board : fallback;
}

ViaRings via_rings(const CheckInput& input, double size, double drill) {
  const Json& rings = copper_rules(input)["viaRings"];
  // Rules only enlarge the via: size 0.6 and drill 0.3 with an outer ring of 0.2 give 0.7, and an
  // inner ring of 0.1, which would make 0.5, is raised to 0.7 as well.
  const double outer = max_number(size, ringed(rings["outer"], drill).value_or(size));
  return {drill, outer, max_number(outer, ringed(rings["inner"], drill).value_or(outer))};
}

double hole_wall(const CheckInput& input) {
  return max_number(kLeastHoleWall, copper_rules(input)["holeWallMm"].as_double());
}

}  // namespace eda
