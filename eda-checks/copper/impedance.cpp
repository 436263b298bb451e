// impedance: the track width for a target impedance on each layer, and design rules for it.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/impedance_solver.h"

namespace eda {
namespace {

constexpr double kUsualZ0 = 50;              // ohm
constexpr double kThinDielectric = 0.05;     // mm
constexpr double kThinCopper = 0.075;        // mm
// A solved width of 0.2 mm gives a rule from 0.18 to 0.22 mm.
constexpr double kLeast = 0.9, kMost = 1.1;  // what a rule allows of the solved value

constexpr const char* kHint =
    "Widths are for uncoated copper: solder mask lowers an outer layer's impedance by about 1 to 3 ohm. Inner layers "
    "assume planes on both neighbours. Within a few percent of a field solver; send the fab the target and let its "
    "stack-up tune it. apply:{scope} answers one width or diffpair rule per layer at +/-10% for add_rule.";

ImpedanceTargets read_targets(const Json& args) {
  ImpedanceTargets targets{arg_number(args, "z0"), arg_number(args, "diff"), arg_number(args, "gapMm")};
  // The default steps in only when neither target is given; a request for diff alone leaves z0
  // unset.
  if (!targets.z0 && !targets.diff) targets.z0 = kUsualZ0;
  return targets;
}

/// The layers that the caller names by either name, all without a list.
std::vector<StackLayer> select_layers(const Json& stack, const Json& args) {
  std::vector<StackLayer> layers = read_stack_layers(stack);
  // The caller's name is first turned into a board layer name, so the tool's name and the board's
  // both match, whatever their ASCII case.
  const auto is_name_of = [&](const std::string& name, const StackLayer& layer) {
    return ascii_iequals(board_layer_of(stack, name), layer.board_layer);
  };
  const std::vector<std::string> wanted = known_names(args, "layers", [&](const std::string& name) {
    return std::ranges::any_of(layers, [&](const StackLayer& layer) { return is_name_of(name, layer); });
  });
  // A list that names no layer of the board is refused, rather than answered with an empty result
  // that looks like success.
  if (names_only_unknown(args, "layers", wanted))
    throw BadArgument("layers", args["layers"], "copper layers of this board");
  // Without a list, wanted is empty and the filter would erase every layer, so it runs only for an
  // array.
  if (args["layers"].is_array())
    std::erase_if(layers, [&](const StackLayer& layer) {
      return std::ranges::none_of(wanted, [&](const std::string& name) { return is_name_of(name, layer); });
    });
  return layers;
}

void add_warnings(const StackLayer& layer, const Json& entry, Json& warnings) {
  for (const auto& dielectric : {layer.dielectric_above, layer.dielectric_below}) {
    // The limit itself isn't thin: 0.05 mm passes without a warning.
    if (!dielectric || !(dielectric->thickness_mm < kThinDielectric)) continue;
    warnings.push_back(
        fill("{}: a {} mm dielectric next to it (a flex coverlay or a stack-up typo?): check the "
             "stack-up in the tool",
             {layer.name, plain_number_text(round_to(dielectric->thickness_mm, 3))}));
    // One warning per layer is enough, even when the dielectrics on both sides are thin.
    break;
  }
  for (const char* key : {"width", "diffWidth", "diffGap"}) {
    const Json& length = entry[key];
    // A value that the entry lacks isn't a number and is passed over, so all three keys can be
    // tried on any entry.
    if (!length.is_number() || !(length.as_double() < kThinCopper)) continue;
    warnings.push_back(fill("{}: {} {} mm is below what most fabs make (0.075 to 0.1 mm)",
                            {layer.name, key, plain_number_text(length.as_double())}));
  }
}

Json pair_rule(const Json& entry) {
  const double width = entry["diffWidth"].as_double(), gap = entry["diffGap"].as_double();
  return Json::object({{"kind", "diffpair"},
                       {"width", width},
                       {"gap", gap},
                       {"minWidth", round_to(width * kLeast, 3)},
                       {"maxWidth", round_to(width * kMost, 3)},
                       {"minGap", round_to(gap * kLeast, 3)},
                       {"maxGap", round_to(gap * kMost, 3)}});
}

Json width_rule(const Json& entry) {
  const double width = entry["width"].as_double();
  return Json::object({{"kind", "width"},
                       {"min", round_to(width * kLeast, 3)},
                       {"preferred", width},
                       {"max", round_to(width * kMost, 3)}});
}

/// One rule for each layer that has a width; for pairs when a pair was asked for.
Json plan_rules(const Json& apply, const Json& entries, bool pairs) {
  const std::string name = text_arg(apply, "name", "Impedance");
  Json rules = Json::array();
  for (const Json& entry : entries.items()) {
    // With both z0 and diff asked for, only pair rules are planned. A layer without the wanted
    // width gets no rule at all.
    if (!entry.contains(pairs ? "diffWidth" : "width")) continue;
    Json rule = pairs ? pair_rule(entry) : width_rule(entry);
    rule.set("name", name + " " + entry["layer"].as_text());
    rule.set("scope", apply["scope"]);
    // Relies on boardLayer, which engine_impedance adds to the entries before it calls this.
    rule.set("layer", entry["boardLayer"]);
    rule.set("toolLayer", entry["layer"]);
    rules.push_back(std::move(rule));
  }
  return Json::object(
      {{"verb", "add_rule"},
       {"rules", rules},
       {"note",
        "A plan only: nothing changed. Run add_rule once per rule; each is scoped to its layer and to scope."}});
}

}  // namespace

Json engine_impedance(const CheckInput& input) {
  const Json& args = input.args();
  const ImpedanceTargets targets = read_targets(args);
  const Json& stack = engine_stack(input);
  if (stack.is_null()) {
    return engine_fail("no_stack", "the input has no stack: pass the layer_stack companion as stack");
  }
  // A stack that is present but unusable gets the same code as an absent one, with a different
  // message.
  if (stack["ok"].is_false() || stack["layers"].items().empty()) {
    return engine_fail("no_stack", "the stack has no layers");
  }
  const Json& apply = args["apply"];
  // Checked before anything is solved: each planned rule copies this scope, so a plan without it
  // would be useless.
  if (!apply.is_null() && !arg_str(apply, "scope")) {
    return engine_fail("bad_args",
                       "apply.scope is the tool's query for what the rule covers (Altium: InNetClass('RF'); KiCad: "
                       "A.NetClass == 'RF')");
  }

  const std::vector<StackLayer> layers = select_layers(stack, args);
  // Entry i must belong to layer i, since the loop below pairs them by index.
  Json entries = solve_layer_widths(layers, targets);
  Json warnings = Json::array();
  for (std::size_t i = 0; i < layers.size(); ++i) {
    // Must happen before the answer is put together, because plan_rules reads boardLayer from
    // these entries.
    entries.mutable_items()[i].set("boardLayer", layers[i].board_layer);
    add_warnings(layers[i], entries[i], warnings);
  }
  return Json::object(
      {{"success", true},
       {"targets", Json::object({{"z0", targets.z0}, {"diff", targets.diff}, {"gapMm", targets.gap}})},
       {"layers", entries},
       {"apply", apply.is_null() ? Json() : plan_rules(apply, entries, targets.diff.has_value())},
       {"warnings", warnings},
       {"stack", Json::object({{"copperLayers", stack["copperLayers"]}, {"totalUm", stack["totalUm"]}})},
       {"_hint", kHint}});
}

}  // namespace eda
