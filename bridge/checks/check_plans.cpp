// What becomes of the engine's plans: arguments ready for the next verb, or changes
// on the open board. The board module undoes whatever doesn't read back as planned.

#include <algorithm>

#include "bridge/checks/check_run.h"
#include "bridge/common/design_parts.h"
#include "bridge/schematic/design_comparison.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"

namespace {

/// How a plan is carried out by the caller.
struct PlanHint {
  std::string_view check;
  std::string_view only_with;  // what the result must have of a plan; empty: in any case
  std::string_view text;
};

// Each check has one entry. hand_on_plan goes through the whole table, so a second match would
// overwrite the hint of the first.
constexpr PlanHint kPlanHints[] = {
    {"length_tune", "",
     "A plan: fusion_remove_items with remove (the one track), then fusion_route_net with routeNet (expectedRevision: "
     "the revision fusion_remove_items answered). If the route is refused, put the removed track back with "
     "fusion_route_net."},
    {"place_decoupling", "placements",
     "A plan: pass moveArgs to fusion_move_parts unchanged (it carries boardId and expectedRevision); validation is "
     "placement_check on the planned spots. Then route the caps short to the power pins."},
    {"plan_fanout", "",
     "A plan: send each call to fusion_route_net in turn, with expectedRevision set to revision for the first and to "
     "the previous reply's revision after that. Drop or shorten whatever conflicts lists first. fusion_route_net "
     "undoes a call that splits another net's pour."},
    {"plan_route", "routeNet",
     "Pass routeNet to fusion_route_net unchanged (it carries boardId and expectedRevision), then fusion_repour: pours "
     "are not obstacles to the plan, and Fusion repours them round the new copper. fusion_run_drc is still the proof. "
     "Fine-pitch pads need gridMm 0.1."},
    {"route_pair", "",
     "A plan: send each routeNet entry to fusion_route_net in turn (expectedRevision: revision for the first, the "
     "previous reply's after), then widthRule through fusion_add_rule if you want the pair's width held. problems "
     "lists crossings and copper too close: while there are any it is not a route to place."},
};

constexpr std::string_view kViasInPadHint =
    "Open vias in a pad wick solder away during reflow: tent or plug them, or keep drills at 0.3 mm or less. Pour the "
    "pad's net on the far side (fusion_apply_pours) so the heat has somewhere to go.";
constexpr std::string_view kFenceHint = "Then fusion_repour so the pours join the vias, and fusion_routing_drc.";
constexpr std::string_view kTeardropHint =
    "Teardrops are named solid polygons (rank 1, no thermals) of each track's net: fusion_repour, then "
    "fusion_routing_drc. Remove them with fusion_remove_pours on their nets, or UNDO.";
// Begins with a space because it is appended to the engine's own hint, as is kSheetRevisionHint.
constexpr std::string_view kPlannedTeardropsHint = " The same call without dryRun draws them.";
constexpr std::string_view kLabelsMovedHint =
    "The designators of planned stand where it says. Check in silk_state that no label touches a pad. unplaced parts "
    "had no clear spot: try minSize for them (refs), move the part, or place the label by hand.";
constexpr std::string_view kSheetRevisionHint =
    " revision is the board's: edits of the schematic take schematicRevision as their expectedRevision.";
constexpr std::string_view kClassesWrittenHint =
    "The classes that written lists with success are on the board. impedance sizes the pairs, and current_capacity "
    "checks the power nets.";
// Why write_net_classes skips a class whose width isn't a number.
constexpr std::string_view kNothingToHold =
    "no width, clearance or drill to hold: Fusion classes carry rules, not tags";
// Why write_net_classes skips a class when rule_beside has left it no nets.
constexpr std::string_view kClassedAlready = "its nets are in classes with rules of their own, and stay there";
constexpr std::string_view kPairsNote =
    "Fusion pairs nets by their names (NAME_P/NAME_N): the proposed pairs are already pairs there (fusion_diff_pairs "
    "lists them)";

// Ties a call to the board that was looked at, without a revision. That is added by address_plan,
// where the call is the first to change the board.
void address_call(const CheckRun& run, Json& call) {
  copy_known(run.look.board, {"boardId"}, call);
  call.set("expectDocument", run.look.board["documentId"]);  // by then the name may fit another board, too
}

/// Calls that follow each other get no revision: each takes that of the call before.
void address_plan(const CheckRun& run, Json& plan) {
  // A list is taken as calls in sequence, an object as a single call that may carry the revision.
  // Anything else, such as null, stays as it is.
  if (plan.is_array()) {
    for (Json& call : plan.mutable_items()) address_call(run, call);
  } else if (plan.is_object()) {
    address_call(run, plan);
    if (!run.look.board["revision"].is_null()) plan.set("expectedRevision", run.look.board["revision"]);
  }
}

// Only an explicit true holds the change back; without dryRun the plan is carried out.
bool only_plans(const CheckRun& run) { return run.args["dryRun"].is_true(); }

/// The caller's arguments with the plan. The board must still be the one that it was made for.
Json apply_args(const CheckRun& run, const Json& result, std::string_view key, const Json& plan) {
  Json args = run.args;
  args.set(key, plan);
  // A revision that the caller gave himself takes precedence over the one in the result.
  if (args["expectedRevision"].is_null() && !result["revision"].is_null())
    args.set("expectedRevision", result["revision"]);
  return args;
}

// One width, drill or clearance above zero is enough. A class without any is a mere grouping, and
// rule_beside lets its nets move.
bool holds_a_rule(const Json& net_class) {
  const auto& clearances = net_class["clearances"].members();
  return net_class["widthMm"].as_double() > 0 || net_class["drillMm"].as_double() > 0 ||
         std::ranges::any_of(clearances, [](const auto& clearance) { return clearance.second.as_double() > 0; });
}

/// The rule for a proposed class that takes nothing from the designer: a class of that name keeps a greater
/// width, and a net stays in another class that was given rules.
Json rule_beside(const Json& classes, const Json& proposed) {
  // Say "Power" is proposed with width 0.5 for VCC and GND. If the board has a "power" of 0.8, the
  // rule gets 0.8; if another class with a clearance of 0.3 holds VCC, only GND remains. The list
  // can end up empty, which the caller has to check.
  double width = proposed["width"].as_double();
  Json::Array nets = proposed["nets"].items();
  for (const Json& known : classes.items()) {
    const bool is_default = known["number"] == Json(0);  // it holds the nets that nobody has classed
    // The default class raises the width too, so that nets leaving it don't get a smaller one. It
    // doesn't keep its nets, or no unclassed net could be given a class.
    if (is_default || ascii_iequals(known["name"].as_text(), proposed["name"].as_text())) {
      width = std::max(width, known["widthMm"].as_double());
    } else if (holds_a_rule(known)) {
      for (const Json& net : known["nets"].items()) std::erase(nets, net);
    }
  }
  return Json::object({{"name", proposed["name"]}, {"kind", "width"}, {"min", width}, {"nets", nets}});
}

}  // namespace

// Completes the plans in a result where they stand, so that the caller can pass them on unchanged.
// Members that are missing are passed over. It is meant to run once for a result, as a second pass
// would put the prefix before the verbs again.
void address_plans(const CheckRun& run, Json& result) {
  for (const std::string_view member : {"apply", "plan", "pourPlan", "fix"}) {
    Json* plan = result.find(member);
    if (!plan || !(*plan)["verb"].is_text()) continue;
    // The engine names verbs without their prefix.
    plan->set("verb", "fusion_" + (*plan)["verb"].as_text());
    for (const std::string_view call : {"args", "rules"})
      if (Json* args = plan->find(call)) address_plan(run, *args);
  }
  // An object among these gets the board's revision, while the entries of a list are addressed
  // without one.
  for (const std::string_view call : {"routeNet", "moveArgs", "remove", "calls"})
    if (Json* args = result.find(call)) address_plan(run, *args);
  // These follow a call that gives the board another revision.
  if (Json* rule = result.find("widthRule"); rule && rule->is_object()) address_call(run, *rule);
  // Removing the track comes first and changes the revision, so the one that the loop above gave
  // to routeNet would be out of date. This has to follow that loop.
  if (result.contains("remove") && result.contains("routeNet")) result.member("routeNet").erase("expectedRevision");
  // The designators to move are one call; the proposed net classes are lists of calls, one for each verb.
  Json* args = result.find("applyArgs");
  if (!args) return;
  // The member names marks the single call for the designators, which therefore gets the revision.
  if (args->contains("names"))
    address_plan(run, *args);
  else
    args->for_each_value([&](Json& calls) { address_plan(run, calls); });
}

Json hand_on_plan(CheckRun& run, Json result) {
  for (const PlanHint& hint : kPlanHints) {
    // place_decoupling without placements, for instance, has no plan to pass on and so gets no
    // hint.
    if (hint.check != run.check || (!hint.only_with.empty() && result[hint.only_with].empty())) continue;
    result.set("mutated", false);
    result.set("_hint", hint.text);
  }
  return result;
}

Json compare_with_sheets(CheckRun& run, Json result) {
  // The list is changed through the pointer, within result itself.
  if (Json* board_only = result.find("onBoardOnly")) forget_drawn_parts(run.look.schematic, *board_only);
  return result;
}

Json add_out_of_step(CheckRun& run, Json result) {
  const Json compared = compare_designs(run.look);
  // Only a definite false counts. A comparison that gave no answer adds nothing, rather than
  // reporting differences that nobody has found.
  if (compared["inStep"].is_false()) {
    Json& differences = result.set("outOfStep", Json::object());
    copy_known(compared, {"onSheetNotOnBoard", "strayParts", "valuesDiffer", "footprintsDiffer", "joinedDifferently"},
               differences);
  }
  return result;
}

// The hint about revisions is for successful results, but differences between sheets and board are
// added to failed ones as well.
Json hand_on_sheet_findings(CheckRun& run, Json result) {
  if (result["success"].is_true()) result.set("_hint", result["_hint"].as_text() + std::string(kSheetRevisionHint));
  return add_out_of_step(run, std::move(result));
}

Json place_vias(CheckRun& run, Json result) {
  // Set before the early returns, so that a result without placed vias says that the board is
  // unchanged.
  result.set("mutated", false);
  // Refers into result, so it may be used only until apply is erased below.
  const Json& vias = result["apply"]["args"]["vias"];
  // A pad that has its vias already is a success without a plan.
  if (!result["success"].is_true() || vias.empty() || only_plans(run)) return result;
  Json placed = live_module_call(run.context, "place_planned_vias", apply_args(run, result, "vias", vias));
  // The board's refusal becomes the answer, with the plan's summary added so that the caller sees
  // what was attempted.
  if (!placed["success"].is_true()) {
    placed.set("planned", result["planned"]);
    placed.set("engine", result["engine"]);
    return placed;
  }
  copy_known(placed,
             {"mutated", "applied", "failed", "alreadyThere", "revision", "boardId", "documentName", "documentId"},
             result);
  // The plan has been carried out. Left in the answer, it would invite the caller to apply it a
  // second time.
  result.erase("apply");
  // A plan without a pad is a fence, whose vias the pours have yet to join; vias in a pad call for
  // advice on solder instead.
  result.set("_hint", result["planned"]["pad"].is_null() ? kFenceHint : kViasInPadHint);
  return result;
}

Json draw_teardrops(CheckRun& run, Json result) {
  result.set("mutated", false);
  const std::size_t count = result["teardrops"].items().size();
  // Only an explicit failure ends here, unlike in place_vias: a result that has teardrops but no
  // success member goes on.
  if (result["success"].is_false() || count == 0) return result;
  if (only_plans(run)) {
    result.set("_hint", result["_hint"].as_text() + std::string(kPlannedTeardropsHint));
    return result;
  }
  // The call takes all the caller's arguments along with the teardrops, and the revision for which
  // they were planned unless the caller gave one.
  Json drawn =
      live_module_call(run.context, "place_teardrops", apply_args(run, result, "teardrops", result["teardrops"]));
  if (!drawn["success"].is_true()) {
    drawn.set("planned", count);
    drawn.set("engine", result["engine"]);
    return drawn;
  }
  copy_known(drawn, {"mutated", "applied", "alreadyThere", "revision", "boardId", "documentName", "documentId"},
             result);
  result.set("_hint", kTeardropHint);
  return result;
}

Json move_designators(CheckRun& run, Json result) {
  // A failed result goes back untouched, without even a mutated member.
  if (!result["success"].is_true()) return result;
  result.set("mutated", false);
  const Json& names = result["applyArgs"]["names"];
  if (only_plans(run) || names.items().empty()) return result;
  // Built from scratch, unlike the calls through apply_args: just the document, the labels and the
  // revision of the board that was looked at, if it has one.
  Json request = Json::object({{"expectDocument", run.args["expectDocument"]}, {"names", names}});
  if (!run.look.board["revision"].is_null()) request.set("expectedRevision", run.look.board["revision"]);
  Json moved = live_module_call(run.context, "apply_silkscreen", request);
  if (!moved["success"].is_true()) {
    moved.set("planned", result["planned"]);
    return moved;
  }
  for (const std::string_view key : {"applied", "failed", "results", "smashed", "revision"})
    result.set(key, moved[key]);
  result.set("mutated", true);
  result.set("_hint", kLabelsMovedHint);
  return result;
}

// Writes the proposed classes only when called with apply:true; otherwise the proposal goes back
// as it came. Each proposed class ends up in either written or skipped, so the caller can account
// for all of them.
Json write_net_classes(CheckRun& run, Json result) {
  if (!result["success"].is_true() || !run.args["apply"].is_true()) return result;
  const Json document = Json::object({{"expectDocument", run.args["expectDocument"]}});
  Json written = Json::array(), skipped = Json::array();
  bool applied = false;
  for (const Json& net_class : result["applyArgs"]["net_classes"].items()) {
    if (!net_class["width"].is_number()) {
      skipped.push_back(Json::object({{"name", net_class["name"]}, {"why", kNothingToHold}}));
      continue;
    }
    // Compared with the classes as they were when the board was looked at, before the first rule
    // of this loop was written.
    Json rule = rule_beside(run.look.board["rules"]["classes"], net_class);
    if (rule["nets"].empty()) {
      skipped.push_back(Json::object({{"name", net_class["name"]}, {"why", kClassedAlready}}));
      continue;
    }
    rule.merge(document);
    const Json answer = live_module_call(run.context, "add_rule", rule);
    // Refused rules are listed too, with their errors, and the loop goes on: one refusal doesn't
    // hold up the other classes.
    written.push_back(Json::object({{"name", net_class["name"]},
                                    {"success", answer["success"]},
                                    {"class", answer["class"]},
                                    {"error", answer["error"]},
                                    {"errorCode", answer["errorCode"]}}));
    if (!answer["success"].is_true()) continue;
    applied = true;
    // Each success overwrites the revision, so the last one stands.
    copy_known(answer, {"revision"}, result);  // the board as the next verb finds it
  }
  // True as soon as one class was written, even if others were refused; written tells which.
  result.set("applied", applied);
  result.set("mutated", applied);
  result.set("written", written);
  result.set("skipped", skipped);
  result.set("pairsNote", kPairsNote);
  if (applied) result.set("_hint", kClassesWrittenHint);
  return result;
}
