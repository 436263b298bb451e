/*
 * Runs one check from start to end, steered by its row in a table. The row says how much of the
 * design to read, which steps fill the engine's input and which step turns the engine's result
 * into the answer. handle_engine_check takes the look and hands it to run_engine_check, which
 * callers with a look of their own can enter directly. The same table makes the verbs, so a row's
 * name is at once verb, lookup key and engine name.
 */
#include "bridge/checks/engine_checks.h"

#include <algorithm>

#include "bridge/checks/check_run.h"
#include "bridge/common/board_edge.h"
#include "bridge/common/run_engine.h"
#include "core/base/json_copy.h"

namespace {

/// What is looked at: the board, the design with its schematic, or that once its pours are computed.
enum class Reads { board, design, poured_design };

/// What a check reads beside the board, and what becomes of its result.
struct EngineCheck {
  std::string_view name;
  // Run in this order; the first that throws Refusal keeps the later ones and the engine from
  // running.
  std::vector<GatherStep> gather = {};
  // Also settles `only_reads` in engine_check_verbs: a row with another finish step isn't marked
  // so.
  FinishStep finish = hand_on_plan;
  Turn turn = Turn::reads;  // `keeps` where it looks at the 3D board, or changes what it has read
  Reads reads = Reads::board;
};

// What a row leaves out comes from the defaults above: "impedance" looks at the board alone,
// gathers nothing and hands its plan on.
const EngineCheck kChecks[] = {
    {"assembly_check", {add_missing_part_numbers}, hand_on_plan, Turn::reads, Reads::design},
    {"auto_classes", {}, write_net_classes, Turn::keeps},
    {"board_report",
     {accept_no_schematic, add_missing_part_numbers, add_report_companions},
     write_report,
     Turn::keeps,
     Reads::poured_design},
    {"check_clearance", {add_bodies}, hand_on_plan, Turn::keeps},
    {"check_orientation"},
    {"copper_balance"},
    {"current_capacity"},
    {"estimate_cost", {add_bill}, hand_on_plan, Turn::reads, Reads::design},
    {"fab_check", {add_fab_record}},
    {"find_space", {add_bodies}, hand_on_plan, Turn::keeps},
    {"height_check", {require_bodies}, hand_on_plan, Turn::keeps},
    {"impedance"},
    {"length_tune"},
    {"net_lengths"},
    {"pin_pad_check", {require_schematic}, compare_with_sheets, Turn::reads, Reads::design},
    {"place_decoupling", {add_bodies}, hand_on_plan, Turn::keeps},
    {"placement_check", {add_bodies}, hand_on_plan, Turn::keeps},
    {"plan_fanout"},
    {"plan_route"},
    {"return_path"},
    {"review_board", {accept_no_schematic}, add_out_of_step, Turn::reads, Reads::design},
    {"route_pair"},
    {"schematic_review", {require_schematic}, hand_on_sheet_findings, Turn::reads, Reads::design},
    {"silk_designators", {}, move_designators, Turn::keeps},
    {"teardrops", {}, draw_teardrops, Turn::keeps},
    {"thermal_vias", {}, place_vias, Turn::keeps},
    {"via_fence", {}, place_vias, Turn::keeps},
};

/// Another name, such as "panelize", gets the board with its standard companions.
const EngineCheck& find_check(std::string_view name) {
  // Static because a reference to it is returned.
  static const EngineCheck kPlain;
  const auto* found = std::ranges::find(kChecks, name, &EngineCheck::name);
  return found == std::end(kChecks) ? kPlain : *found;
}

/// What needs a schematic is checked on the board that a panel was made of.
Json check_board_of_panel(const CheckRun& run, Json failure) {
  // The run starts anew on the board's own look, with nothing kept of the panel's input. A look
  // without `of` ends this, and the failure goes out as it came.
  if (failure["errorCode"] != Json("no_schematic") || !run.look.of) return failure;
  return run_engine_check(run.check, run.args, *run.look.of, run.context);
}

DesignLook look_for(Reads reads, const Json& args, HandlerContext& context) {
  if (reads == Reads::board) return look_at_board(context, args["expectDocument"]);
  if (reads == Reads::design) return look_at_design(context, args["expectDocument"]);
  // Only an explicit `drc: false` stops at the pours; a missing `drc` asks for the rule check as
  // well.
  const char* first = args["drc"].is_false() ? "pour" : "drc";
  return look_at_design(context, args["expectDocument"], Json::object({{"after", first}, {"limit", args["limit"]}}));
}

Json engine_check(const Json& args, HandlerContext& context) {
  return handle_engine_check(context.verb, args, context);
}

}  // namespace

Json handle_engine_check(std::string_view check, const Json& args, HandlerContext& context) {
  const DesignLook look = look_for(find_check(check).reads, args, context);
  return run_engine_check(check, args, look, context);
}

Json run_engine_check(std::string_view check, const Json& args, const DesignLook& look, HandlerContext& context) {
  if (!look.board["success"].is_true()) return look.board;
  CheckRun run{context, check, args, look, engine_input(look, args)};
  // The engine's input was made from the caller's args the line before; this name reaches only the
  // steps that read run.args, and a second run on a panel's board sets it again.
  run.args.set("expectDocument", look.board["documentId"]);
  const EngineCheck& steps = find_check(check);
  try {
    for (const GatherStep gather : steps.gather) gather(run);
  } catch (Refusal& refusal) {
    return check_board_of_panel(run, std::move(refusal.reply));
  }

  Json result = run_engine(check, run.input);
  // Has to come before the finish step, which may carry out or hand on these plans.
  address_plans(run, result);
  copy_known(look.board, {"boardId", "documentName", "documentId", "revision", "copperWarning"}, result);
  if (result["success"].is_true() && look.schematic["revision"].is_text())
    result.set("schematicRevision", look.schematic["revision"]);  // `revision` is the board's
  // Reads the documentId that copy_known has just put into the result.
  if (result["errorCode"] == Json("no_outline")) result.set("_hint", how_to_draw_edge(result["documentId"]));
  return steps.finish(run, std::move(result));
}

VerbTable engine_check_verbs() {
  VerbTable verbs;
  for (const EngineCheck& check : kChecks)
    verbs.push_back(
        {.name = check.name, .handler = engine_check, .turn = check.turn, .only_reads = check.finish == hand_on_plan});
  return verbs;
}
