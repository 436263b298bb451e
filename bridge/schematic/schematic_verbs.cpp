// Verbs that read and edit the open schematic. Their work is done inside Fusion,
// by the module in fusion/schematic/; what it can't do from there stands here.

#include <filesystem>

#include "bridge/accepted_args.h"
#include "bridge/common/design_look.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/panel_board.h"
#include "bridge/schematic/design_comparison.h"
#include "bridge/schematic/schematic.h"
#include "bridge/standard_verbs.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

// Each is an action of the module under the same name.
constexpr std::string_view kReads[] = {
    "cross_probe",
    "part_parameters",
    "render_schematic",
    "sch_hierarchy",
    "sch_items",
    "sch_page",
    "sch_pins",
    "sch_sheet_pins",
    "sch_trace_point",
    "schematic_data",
    "sch_update_from_library",
    "sch_zoom",
};
constexpr std::string_view kEdits[] = {
    "annotate",         "doc_params",           "sch_bus",       "sch_bus_entry",   "sch_connect",
    "sch_connect_pins", "sch_connect_to_bus",   "sch_create",    "sch_delete_wire", "sch_edit",
    "sch_edit_label",   "sch_fix_connectivity", "sch_junction",  "sch_move_region", "sch_place_part",
    "sch_reset_fields", "sch_split_wire",       "sch_swap_part", "sch_text",        "sheet_params",
};

/// Where a verb writes when its caller names no file; {} is the design's name.
struct OwnFile {
  std::string_view verb, path;
};
constexpr OwnFile kOwnFiles[] = {{"export_spice", "zurn-spice/{}.net"}, {"sch_zoom", "zurn-sch-zoom/sch_zoom.png"}};

/// The arguments with the whole paths of the files that they name from the program's folder: Fusion has another one.
Json with_whole_files(Json args) {
  const auto make_whole = [](Json& value) {  // or the name of a library in the design
    const auto path = absolute_path(value.as_text());
    std::error_code ignored;
    if (std::filesystem::is_regular_file(path, ignored)) value = path_text(path);
  };
  for (const char* key : {"library", "libraryPath", "filePath"})
    if (Json* value = args.find(key)) make_whole(*value);
  if (Json* libraries = args.find("libraries")) libraries->for_each_value(make_whole);
  return args;
}

Json run_action(HandlerContext& context, std::string_view action, const Json& args) {
  return run_module(context, "schematic/schematic.py", action, args, "schematic");
}

/// Saves the whole design as a new version, when the caller wants that and something has changed. `saved` and, when
/// that came to nothing, `saveResult` go into the reply. The edit stays a success.
void save_changes(HandlerContext& context, const Json& args, Json& reply) {
  if (!args["save"].is_true() || !reply["success"].is_true() || !reply["mutated"].is_true()) return;
  const Json request = Json::object({
      {"expectDocument", reply["documentId"]},
      {"edited", "schematic"},
      {"comment", text_arg(args, "saveComment", "velquin schematic edit")},
  });
  const Json answer = run_module(context, "documents/save_document.py", "save_document", request);
  const bool saved = answer["success"].is_true() && !answer["saved"].is_false();
  reply.set("saved", saved);
  if (!saved) reply.set("saveResult", answer);
}

/// What Fusion's electrical rule check finds now in the batch's schematic, in front or not.
Json erc_summary(HandlerContext& context, const Json& args) {
  const Json request = Json::object({{"expectDocument", arg_str(args, {"ercDocument", "expectDocument"})}});
  const Json check = run_action(context, "sch_batch_erc", request);
  if (!check["success"].is_true()) return Json::object({{"ran", false}, {"error", check["error"]}});
  return Json::object(
      {{"errors", check["errorCount"]}, {"warnings", check["warningCount"]}, {"messages", check["messageCount"]}});
}

/// Several edits, all or nothing, between two electrical rule checks.
Json run_batch(HandlerContext& context, const Json& args) {
  const Json before = erc_summary(context, args);
  Json reply = run_action(context, "sch_batch", args);
  reply.set("ercBefore", before);
  reply.set("ercAfter", reply["mutated"].is_true() ? erc_summary(context, args) : before);
  return reply;
}

/// The panel that `args` mean; null when that is no panel.
Json asked_panel(HandlerContext& context, const Json& args) {
  const Json design = docs_script_call(context, "asked_design", args);
  Json board = live_module_call(context, "routing_state", Json::object({{"expectDocument", design["documentId"]}}));
  return board["panel"].is_null() ? Json() : board;
}

/// A panel never has a schematic: who asks for it is told whose parts these are.
Json module_verb(const Json& args, HandlerContext& context) {
  Json reply = run_sch_verb(context, context.verb, args);
  const Json panel = reply["errorCode"] == Json("no_schematic") ? asked_panel(context, args) : Json();
  if (panel.is_null()) return reply;
  const std::string& name = panel["panel"]["of"]["documentName"].as_text();
  const Json board = board_of_panel(context, panel["documentId"], panel["panel"]["of"]);
  reply.set("error", fill("{} is a panel: its parts are those of {}, and of its schematic",
                          {panel["documentName"].as_text(), name}));
  reply.set("_hint", board.is_null()
                         ? fill("Open {}, and name it.", {name})
                         : fill("Pass expectDocument {}: that is {}.", {board["documentId"].as_text(), name}));
  return reply;
}

/// For verbs that only tell of the schematic: of a panel they tell what its board's says, which `args` then mean.
Json read_design(HandlerContext& context, std::string_view verb, Json& args) {
  Json reply = run_sch_verb(context, verb, args);
  if (reply["errorCode"] != Json("no_schematic")) return reply;
  const Json panel = asked_panel(context, args);
  const Json board = board_of_panel(context, panel["documentId"], panel["panel"]["of"]);
  if (board.is_null()) return reply;
  for (const char* name : {"documentId", "documentName"}) args.erase(name);
  args.set("expectDocument", board["documentId"]);
  return run_sch_verb(context, verb, args);
}

Json variants(const Json& args, HandlerContext& context) {
  Json asked = args;
  return read_design(context, "variants", asked);
}

Json export_spice(const Json& args, HandlerContext& context) {
  return run_sch_verb(context, context.verb, handing_out(args));
}

/// Each op takes what its verb takes.
Json sch_batch(const Json& args, HandlerContext& context) {
  Json::Array ops;
  for_each_row(args, "ops", [&](const Json& op) {
    Json own = op;
    own.erase("op");
    const std::string verb = "fusion_" + std::string(without_prefix(text_arg(op, "op")));
    const VerbSpec* entry = context.program().catalog->find(verb);
    ops.push_back(entry ? accepted_args(*entry, own) : own);  // one without an entry is refused inside Fusion
    ops.back() = with_whole_files(std::move(ops.back()));
    ops.back().set("op", op["op"]);
  });
  Json request = args;
  request.set("ops", ops);
  return run_sch_verb(context, "sch_batch", request);
}

/// The parts as the check verbs take them: with their parameters unless told otherwise.
Json read_schematic(const Json& args, HandlerContext& context) {
  Json request = args;
  request.set("params", !args["params"].is_false());
  return run_sch_verb(context, "schematic_data", request);
}

/// The module pairs the parts by their names; the comparison looks at all the rest.
Json cross_check(const Json& args, HandlerContext& context) {
  Json asked = args;
  Json reply = read_design(context, "cross_check", asked);
  if (!reply["success"].is_true()) return reply;
  const Json compared = compare_designs(look_at_design(context, reply["documentId"]));
  if (compared["success"].is_false()) return compared;
  copy_known(compared, {"strayParts", "valuesDiffer", "footprintsDiffer", "joinedDifferently", "inStep"}, reply);
  return reply;
}

/// Fusion carries changes of the schematic over to the board by itself: what is left is to tell whether it has.
Json update_pcb(const Json& args, HandlerContext& context) {
  Json reply = cross_check(args, context);
  if (reply["success"].is_true()) reply.set("upToDate", reply["inStep"]);
  return reply;
}

}  // namespace

Json run_sch_verb(HandlerContext& context, std::string_view verb, const Json& args) {
  if (!args.is_object()) return run_sch_verb(context, verb, Json::object());
  if (verb == "render_schematic") return render_schematic(args, context);
  for (const OwnFile& file : kOwnFiles)
    if (verb == file.verb)
      return write_single_file(context, args, file.path,
                               [&](const Json& whole) { return run_action(context, verb, whole); });
  const bool edits_batch = verb == "sch_batch" && !args["dryRun"].is_true();
  Json reply = edits_batch ? run_batch(context, args) : run_action(context, verb, with_whole_files(args));
  save_changes(context, args, reply);  // after the batch's last check, which makes Fusion call the design changed
  return reply;
}

VerbTable schematic_verbs() {
  VerbTable table = {
      {.name = "cross_check", .handler = cross_check, .turn = Turn::reads},
      {.name = "export_spice", .handler = export_spice, .turn = Turn::reads},
      {.name = "read_schematic", .handler = read_schematic, .turn = Turn::reads},
      {.name = "sch_batch", .handler = sch_batch, .turn = Turn::changes},
      {.name = "update_pcb", .handler = update_pcb, .turn = Turn::reads},
      {.name = "variants", .handler = variants, .turn = Turn::changes, .only_reads = true},
  };
  for (const std::string_view name : kReads)
    table.push_back({.name = name, .handler = module_verb, .turn = Turn::reads});
  for (const std::string_view name : kEdits)
    table.push_back({.name = name, .handler = module_verb, .turn = Turn::changes});
  return table;
}
