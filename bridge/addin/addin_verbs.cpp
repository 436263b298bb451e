// Verbs that are add-in commands of the same name.

#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/design_views.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/output_folders.h"
#include "bridge/exports/placement_files.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/paths_without_blanks.h"
#include "core/desktop/banner.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/screenshot_files.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

/// Why a caller may measure more. Some come through the desktop agent, kelo, and also wait for the relay in between and
/// in the agent's queue.
constexpr const char* kTimingScope =
    "one exe pass-through of this verb only: excludes the relay hop, kelo's queue, and any earlier "
    "pass-through a composite verb (routing, tour) made before this one, so the caller's wall clock can "
    "be longer";

/// Three numbers. A word counts as 0, and a list of another length as three zeros; the answer tells of both.
Json arg_vec3(const Json& args, std::string_view key) {
  const Json& value = args[key];
  Json::Array numbers(3, Json(0));
  if (!value.is_array() || value.size() != numbers.size()) {
    ignore_argument(key, value);
    return numbers;
  }
  for (std::size_t i = 0; i < numbers.size(); ++i)
    if (const auto number = number_in_list(args, key, i)) numbers[i] = value[i].is_number() ? value[i] : Json(*number);
  return numbers;
}

/// The verb's reply: the add-in's answer, with where its time went.
Json with_timing(Json answer, const HandlerContext& context) {
  const AddinTiming& timing = context.addin_timing;
  const auto seconds = [](double value) { return Json(round_to(value, 3)); };
  answer.set("_timing",
             Json::object({{"totalSec", seconds(timing.before + timing.addin + timing.dialogs + timing.after)},
                           {"preSec", seconds(timing.before)},
                           {"addinSec", seconds(timing.addin)},
                           {"dialogsSec", seconds(timing.dialogs)},
                           {"postSec", seconds(timing.after)},
                           {"scope", kTimingScope}}));
  return answer;
}

Json send(const Json& args, HandlerContext& context) {
  return with_timing(context.addin(context.verb, with_whole_paths(args)), context);
}

/// For commands that change, close or export a design in the caller's own way. When he names none, the add-in refuses
/// them wherever he may mean another than the one in front.
Json send_callers(const Json& args, HandlerContext& context) {
  Json marked = args;
  marked.set("fromCaller", true);
  return send(marked, context);
}

/// For commands that would take the user's tab from him.
Json with_user_at_work(const Json& args, HandlerContext& context) {
  Json told = args;
  told.set("userAtWork", user_is_at_his_tab(context));
  return told;
}

Json close_document(const Json& args, HandlerContext& context) {
  return send_callers(with_user_at_work(args, context), context);
}

/// For commands that clear `outputPath` before they write there.
Json write_output(const Json& args, HandlerContext& context) {
  const Json whole = with_whole_paths(args);
  return keeping_changes(context, {text_arg(whole, "outputPath")}, [&] { return send_callers(whole, context); });
}

/// The bill says which parts are placed.
Json export_cpl(const Json& args, HandlerContext& context) {
  const Json design = docs_script_call(context, "asked_design", handing_out(args));
  if (!design["success"].is_true()) return design;
  const DesignLook look = look_at_design(context, design["documentId"]);
  if (!look.board["success"].is_true()) return look.board;
  Json with_parts = args;
  with_parts.set("parts", placed_parts(look));
  return write_output(with_parts, context);
}

Json show_design(const Json& args, HandlerContext& context) {
  const ActivityBanner banner(context, "Switching the design's view", "");
  return with_timing(activate_electronics_design(context, context.verb, args), context);
}

Json take_screenshot(const Json& args, HandlerContext& context) {
  if (!trim(text_arg(args, "outputPath")).empty()) return write_output(args, context);
  const std::string name = fill("viewport-{}.png", {std::to_string(static_cast<long long>(now_secs() * 1000))});
  Json placed = args;
  placed.set("outputPath", path_text(shots_dir(context) / name));
  return send(placed, context);
}

Json import_step(const Json& args, HandlerContext& context) {
  Json placed = args;
  for (const char* key : {"at", "rotation"})
    if (args.contains(key)) placed.set(key, arg_vec3(args, key));
  return send(placed, context);
}

Json export_gerbers(const Json& args, HandlerContext& context) {
  return write_design_file(context, args, "-gerbers.zip",
                           [&](const Json& whole) { return send_callers(whole, context); });
}

Json save_to_cloud(const Json& args, HandlerContext& context) {
  Json saved = saving_design(context, args, [&] { return send(with_user_at_work(args, context), context); });
  if (saved["success"].is_true()) context.on_its_way.version_warning.clear();  // `warnings` tells what it has covered
  return saved;
}

/// Fusion can't open a path with a blank in it.
Json open_local_file(const Json& args, HandlerContext& context) {
  const auto path = arg_path(args, "filePath");
  if (!path) return send(args, context);
  const StagedPath staged = stage_for_fusion(context.settings_dir(), *path);
  if (!staged) {
    // Else the caller's next change without a name goes to somebody else's design.
    addin_probe(context, "note_opening", Json::object(), 5);
    return failure("stage_failed", staged.problem);
  }
  Json reachable = args;
  reachable.set("filePath", staged.path);
  reachable.set("copyOf", staged.own);
  reachable.set("calledAs", path_text(std::filesystem::path(*path).stem()));
  return send(reachable, context);
}

}  // namespace

VerbTable addin_verbs() {
  return {
      {.name = "activate_document", .handler = send},
      {.name = "board_info", .handler = send, .turn = Turn::reads},
      {.name = "cleanup_cloud_files", .handler = send},
      {.name = "close_document", .handler = close_document, .turn = Turn::changes},
      {.name = "create_cloud_folder", .handler = send},
      {.name = "detect_layers", .handler = send, .turn = Turn::reads},
      {.name = "electron_run", .handler = send_callers, .turn = Turn::changes},
      {.name = "electron_select", .handler = send, .turn = Turn::reads},
      {.name = "electron_zoom", .handler = send, .turn = Turn::reads},
      {.name = "execute_text_command", .handler = send_callers, .turn = Turn::changes},
      {.name = "export_board_image", .handler = write_output, .turn = Turn::reads},
      {.name = "export_cpl", .handler = export_cpl, .turn = Turn::reads},
      {.name = "export_dxf", .handler = write_output, .turn = Turn::reads},
      {.name = "export_eagle_source", .handler = send_callers, .turn = Turn::reads},
      {.name = "export_gerbers", .handler = export_gerbers, .turn = Turn::reads},
      {.name = "export_lbr", .handler = write_output, .turn = Turn::reads},
      {.name = "export_step", .handler = write_output, .turn = Turn::reads},
      {.name = "export_stl", .handler = write_output, .turn = Turn::reads},
      {.name = "get_app_state", .handler = send},
      {.name = "import_electronics", .handler = open_local_file},
      {.name = "import_step", .handler = import_step},
      {.name = "inspect_bodies", .handler = send, .turn = Turn::reads},
      {.name = "list_cloud_files", .handler = send},
      {.name = "list_cloud_projects", .handler = send},
      {.name = "list_installed_libraries", .handler = send},
      {.name = "list_text_commands", .handler = send},
      {.name = "open_board", .handler = open_local_file},
      {.name = "open_by_urn", .handler = send},
      {.name = "open_design", .handler = open_local_file},
      {.name = "open_schematic", .handler = open_local_file},
      {.name = "run_modeling_script", .handler = send_callers, .turn = Turn::changes},
      {.name = "save_to_cloud", .handler = save_to_cloud, .turn = Turn::changes},
      {.name = "search_cloud_files", .handler = send},
      {.name = "show_2d_board", .handler = show_design, .owner = "addinOwner"},
      {.name = "show_3d_board", .handler = show_design, .owner = "addinOwner"},
      {.name = "show_schematic", .handler = show_design, .owner = "addinOwner"},
      {.name = "take_screenshot", .handler = take_screenshot, .turn = Turn::reads},
      {.name = "take_silkscreen_screenshot", .handler = write_output, .turn = Turn::reads},
      {.name = "walk_cloud_tree", .handler = send},
  };
}
