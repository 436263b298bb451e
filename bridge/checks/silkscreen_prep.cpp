/*
 * Clears designators off pads and sums up how the silkscreen stands before and after. The
 * silk_designators check does the work each time: first as a dry run to count, then for real if
 * there is something to move and the caller lets it, and last as a dry run again for what remains.
 * After a change the board must be looked at anew, because a look shows it as it was when read.
 */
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

/// Moves the designators that lie on pads, or only plans it. The others stay where the designer put them.
Json move_those_on_pads(HandlerContext& context, const DesignLook& look, Json args, bool only_plans) {
  // `args` is a copy, so these settings override the caller's without changing his; the later runs
  // start from what he passed.
  args.set("onlyOnPads", true);
  args.set("dryRun", only_plans);
  return run_engine_check("silk_designators", args, look, context);
}

Json designators_on_pads_count(const Json& plan) {
  return Json::object({{"designatorsOnPads", plan["onPadsBefore"].size()}});
}

}  // namespace

Json move_designators_off_pads(HandlerContext& context, const DesignLook& look, const Json& args) {
  const Json before = move_those_on_pads(context, look, args, true);
  if (!before["success"].is_true()) return before;
  Json summary = Json::object({{"success", true},
                               {"mutated", false},
                               {"before", designators_on_pads_count(before)},
                               {"engine", before["engine"]}});
  copy_known(before, {"documentName", "documentId"}, summary);
  // The dry run has told what lies on pads, but a panel gets no further than that count and the
  // note.
  if (!before["onPadsBefore"].empty() && !look.board["board"]["panel"].is_null()) {
    summary.set("note", kOfPanel);  // only the first copy's are still its parts' own
    return summary;
  }
  // Leaves `mutated` false and `moved` out, by which add_silkscreen_now knows to tell what is
  // planned instead.
  if (args["moveText"].is_false() || args["dryRun"].is_true() || before["onPadsBefore"].empty()) return summary;
  Json moved = move_those_on_pads(context, look, args, false);
  if (!moved["success"].is_true()) {
    // The failure is the answer here, with the first count added so that it isn't lost.
    moved.set("before", summary["before"]);
    return moved;
  }
  // Taken from the second run, as a run can succeed without having changed the board.
  summary.set("mutated", moved["mutated"]);
  if (moved["mutated"].is_true()) summary.set("moved", moved["applied"]);
  return summary;
}

void add_silkscreen_now(HandlerContext& context, const DesignLook& look, const Json& args, Json& summary) {
  const Json plan = move_those_on_pads(context, look, args, true);
  // `planned` and `moved` exclude each other: the one counts what could still be done, the other
  // holds what was.
  if (!summary.contains("moved")) summary.set("planned", plan["planned"].size());
  if (!plan["success"].is_true()) {
    // Null stands for not known, unlike a count of 0. The summary keeps its success, since the
    // earlier steps went well.
    summary.set("after", nullptr);
    summary.set("silkOffCopper", nullptr);
    summary.set("afterError", plan["error"]);
    return;
  }
  summary.set("after", designators_on_pads_count(plan));
  summary.set("stillOnPads", plan["onPadsBefore"]);
  summary.set("unplaced", plan["unplaced"].size());
  summary.set("silkOffCopper", plan["onPadsBefore"].empty());
}

Json handle_silkscreen_prep(const Json& args, HandlerContext& context) {
  const DesignLook look = look_at_board(context, args["expectDocument"]);
  Json summary = move_designators_off_pads(context, look, args);
  if (!summary["success"].is_true()) return summary;
  const bool is_changed = summary["mutated"].is_true();
  // By documentId, so that the second look is at the same document. Without a change the first
  // look still holds and a second reading is spared.
  add_silkscreen_now(context, is_changed ? look_at_board(context, look.board["documentId"]) : look, args, summary);
  // From the first look, so it shows the loose silk as it was before any move.
  if (const Json& outside = look.board["silk"]["outsideBoard"]; outside.is_array())
    summary.set("silkOutsideBoard", outside);
  summary.set("_hint", kHint);
  return summary;
}
