#include "bridge/opening/eagle_import.h"

#include <filesystem>

#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/channels/own_verbs.h"
#include "core/context.h"
#include "core/desktop/fusion_options.h"
#include "core/records/import_runs.h"
#include "core/records/run_registry.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "lbr/fusion_form.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kVerb = "fusion_new_electronics_from_eagle";
constexpr double kAgentSeconds = 10;

constexpr const char* kSchematicMissing = "schPath (a .sch file on the Windows host) is required.";
constexpr const char* kFrontDoorHint =
    "fusion_schematic {action:\"open\", schPath} is the front door; it takes this route only when a .brd sits next to "
    "the .sch.";
constexpr const char* kAuthorHint =
    "Author the EAGLE .sch + paired .brd (same basename, same folder), stage both to Windows (send_files), then call "
    "with {schPath, brdPath}.";
constexpr const char* kFilesMissing =
    "Not started: {} not found on the Fusion machine. This verb drives Fusion's Open dialogs, so it refuses before "
    "touching them.";
constexpr const char* kFilesMissingHint =
    "Push both files to the box first (send_files, a space-free folder is best) and pass their absolute Windows paths. "
    "No dialog was opened. For a .sch alone use fusion_schematic {action:\"open\", schPath, withBoard:false}; for a "
    ".brd that already carries placed parts use fusion_open_board {filePath}. Neither needs a dialog.";
constexpr const char* kUnreadableHint = "No dialog was opened. Export the file again, or fetch it once more.";
constexpr const char* kApproveToStart =
    "Zurn Bridge is asking for your OK to fill in Fusion's Open dialog for the import: click Approve in the Zurn "
    "Bridge window, on its notification, or in Tessaly.";
constexpr const char* kStartedHint =
    "Import running in the background (it outlives the relay window). Poll fusion_eagle_import_status {runId:\"{}\"} "
    "until stage is done or failed; fusion_get_app_state keeps answering meanwhile. The record reports documentName, "
    "partsExpected ({} elements in the .brd) and partsPlaced from the live board; success needs parts on the board.";

EagleFiles files_arg(const Json& args, bool waits) {
  const std::string schematic = replace_all(arg_str(args, {"schPath", "filePath"}).value_or(""), "\\", "/");
  if (!lower(schematic).ends_with(".sch")) {
    if (waits) refuse_plainly(kSchematicMissing, {{"_hint", kAuthorHint}});
    refuse("sch_path_required", kSchematicMissing, kFrontDoorHint);
  }
  const std::string beside = schematic.substr(0, schematic.size() - 4) + ".brd";
  return {schematic, arg_path(args, "brdPath").value_or(beside)};
}

/// With whole paths, since Fusion works in another folder.
EagleFiles require_files(const EagleFiles& files) {
  std::vector<std::string> missing;
  std::error_code error;
  if (!fs::is_regular_file(files.schematic, error)) missing.emplace_back("schPath");
  if (!fs::is_regular_file(files.board, error)) missing.emplace_back("brdPath");
  if (missing.empty()) return {path_text(absolute_path(files.schematic)), path_text(absolute_path(files.board))};
  throw Refusal{failure("eagle_files_missing", fill(kFilesMissing, {join(missing, " and ")}), kFilesMissingHint,
                        {{"schPath", files.schematic}, {"brdPath", files.board}, {"missing", missing}})};
}

/// Fusion shows an error box for a file that it can't read, behind which everybody waits.
void require_drawing(const std::string& path, std::string_view content) {
  const lbr::LbrElement root =
      or_refuse("unreadable_design", [&] { return lbr::lbr_parse_to_read(read_file(path).text); });
  if (!lbr::lbr_find_deep(root, content))
    refuse("unreadable_design", fill("{} holds no {}.", {path, std::string(content)}), kUnreadableHint);
}

bool needs_approval(HandlerContext& context) {
  const Json status = kelo_post("status", Json::object(), context.caller(), kAgentSeconds).value_or_null();
  return shell_permission(status)["autoApproved"].is_false();
}

void finish_run(const fs::path& settings_dir, const std::string& run_id, const std::optional<Json>& answer) {
  const Json result = answer.value_or(plain_failure("the exe could not post the import to itself"));
  Json record = eagle_import_record(settings_dir, run_id).value_or(Json::object());
  record.set("stage", result["success"].is_true() ? "done" : "failed");
  record.set("finishedAt", now_secs());
  record.set("result", result);
  eagle_import_record_write(settings_dir, run_id, record);
}

Json start_in_background(const EagleFiles& files, const Json& args, HandlerContext& context) {
  const std::string run_id = new_import_run_id();
  const std::int64_t parts = count_board_parts(files.board);
  eagle_import_record_write(context.settings_dir(), run_id,
                            Json::object({{"stage", "started"},
                                          {"program", own_program_mark(context.host())},
                                          {"startedAt", now_secs()},
                                          {"schPath", files.schematic},
                                          {"brdPath", files.board},
                                          {"partsExpected", parts}}));
  Json work = args;
  work.set("wait", true);
  work.set("_runId", run_id);
  post_to_self(context, kVerb, work, [settings_dir = context.settings_dir(), run_id](const auto& answer) {
    finish_run(settings_dir, run_id, answer);
  });

  const bool asks_user = needs_approval(context);
  return success({{"started", true},
                  {"runId", run_id},
                  {"statusVerb", "fusion_eagle_import_status"},
                  {"partsExpected", parts},
                  {"needsApproval", asks_user},
                  {"tellUser", asks_user ? Json(kApproveToStart) : Json()},
                  {"dialogsDriven",
                   "Fusion's own Open dialogs (sch, then brd), driven in the background by accessible name; Autodesk "
                   "offers no API for a sch+brd import"},
                  {"_hint", fill(kStartedHint, {run_id, std::to_string(parts)})}});
}

}  // namespace

std::int64_t count_board_parts(const std::string& board) {
  const std::vector<std::string> pieces =
      split(read_file(board).text, "<element ");  // one begins behind each part's tag
  return std::ssize(pieces) - 1;
}

Json shell_permission(const Json& agent_status) {
  const Json& permission = agent_status["permissions"]["shell"];
  return permission.is_object() ? permission : agent_status["data"]["permissions"]["shell"];
}

bool shell_auto_approved(const Json& agent_status) {
  const Json permission = shell_permission(agent_status);
  return permission["autoApproved"].is_true() || permission["willPrompt"].is_false();
}

Json handle_new_electronics_from_eagle(const Json& args, HandlerContext& context) {
  const bool waits = args["wait"].is_true();
  try {
    const EagleFiles files = require_files(files_arg(args, waits));
    require_drawing(files.schematic, "schematic");
    require_drawing(files.board, "board");
    if (waits) return import_eagle_files(files, args, context);
    return add_display_warning(context.host(), start_in_background(files, args, context));
  } catch (Refusal& refusal) {
    return std::move(refusal.reply);
  }
}
