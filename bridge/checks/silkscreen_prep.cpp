#include "bridge/checks/silkscreen_prep.h"

#include <string_view>

#include "bridge/checks/engine_checks.h"
#include "bridge/common/design_look.h"
#include "core/base/json_copy.h"

namespace {

constexpr std::string_view kHint =
    "Designators are moved off copper where they fit (unplaced: no clear spot beside the part; "
    "fusion_apply_silkscreen moves one by hand). A footprint's own silk lines are its library package's: Fusion cannot "
    "clip them on one board, and the fab's CAM clips silkscreen at mask openings (JLCPCB does). silkOutsideBoard lists "
    "loose silk off the board for fusion_remove_graphics.";

constexpr std::string_view kOfPanel =
    "The designators of a panel stay as its board has them: run fusion_silkscreen_prep on that, and fusion_panelize "
    "makes the panel anew.";

Json plan_only(Json args) {
  args.set("dryRun", true);
  return args;
}

/// The designators named by a plan's `onPadsBefore`, as the only ones to move: the
/// others stay where the designer put them.
Json only_those_on_pads(Json args, const Json& plan) {
  Json refs = Json::array();
  for (const Json& label : plan["onPadsBefore"].items()) refs.push_back(label["ref"]);
  args.set("refs", refs);
  return args;
}

Json designators_on_pads_count(const Json& plan) {
  return Json::object({{"designatorsOnPads", plan["onPadsBefore"].items().size()}});
}

/// How the silkscreen is now, as a fresh plan sees it.
void add_after(const Json& plan, Json& summary) {
  if (!plan["success"].is_true()) {
    summary.set("after", nullptr);
    summary.set("silkOffCopper", nullptr);
    summary.set("afterError", plan["error"]);
    return;
  }
  const Json& still = plan["onPadsBefore"];
  summary.set("after", designators_on_pads_count(plan));
  summary.set("stillOnPads", still);
  summary.set("unplaced", plan["unplaced"].items().size());
  summary.set("silkOffCopper", still.items().empty());
}

}  // namespace

Json move_designators_off_pads(HandlerContext& context, const DesignLook& look, const Json& args) {
  const Json before = run_native_check("silk_designators", plan_only(args), look, context);
  if (!before["success"].is_true()) return before;
  Json summary = Json::object({{"success", true},
                               {"mutated", false},
                               {"before", designators_on_pads_count(before)},
                               {"engine", before["engine"]}});
  copy_known(before, {"documentName", "documentId"}, summary);
  if (!before["onPadsBefore"].empty() && !look.board["board"]["panel"].is_null()) {
    summary.set("note", kOfPanel);  // only the first copy's are still its parts' own
    return summary;
  }
  const Json request = only_those_on_pads(args, before);
  if (args["moveText"].is_false() || args["dryRun"].is_true() || request["refs"].empty()) return summary;
  Json moved = run_native_check("silk_designators", request, look, context);
  if (!moved["success"].is_true()) {
    moved.set("before", summary["before"]);
    return moved;
  }
  summary.set("mutated", moved["mutated"]);
  if (moved["mutated"].is_true()) summary.set("moved", moved["applied"]);
  return summary;
}

void add_silkscreen_now(HandlerContext& context, const DesignLook& look, const Json& args, Json& summary) {
  const Json all = run_native_check("silk_designators", plan_only(args), look, context);
  const Json now = run_native_check("silk_designators", plan_only(only_those_on_pads(args, all)), look, context);
  if (!summary.contains("moved")) summary.set("planned", now["planned"].items().size());
  add_after(now, summary);
}

Json handle_silkscreen_prep(const Json& args, HandlerContext& context) {
  const DesignLook look = look_at_board(context, args);
  Json summary = move_designators_off_pads(context, look, args);
  if (!summary["success"].is_true()) return summary;
  add_silkscreen_now(context, summary["mutated"].is_true() ? look_at_board(context, args) : look, args, summary);
  if (const Json& outside = look.board["silk"]["outsideBoard"]; outside.is_array())
    summary.set("silkOutsideBoard", outside);
  summary.set("_hint", kHint);
  return summary;
}
