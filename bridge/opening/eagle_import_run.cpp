// An import of EAGLE files from beginning to end, with Fusion's two Open dialogs.

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "bridge/common/refusal.h"
#include "bridge/opening/eagle_import.h"
#include "bridge/opening/import_dialogs.h"
#include "bridge/opening/imported_board.h"
#include "bridge/opening/open_dialog_step.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/open_documents.h"
#include "core/records/import_runs.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr double kAgentSeconds = 10, kBetweenLooks = 3;
constexpr int kStatusAttempts = 3;
constexpr double kOtherImportSeconds = 300, kApprovalSeconds = 300;
constexpr double kDialogSeconds = 30;
constexpr int kUsualLooks = 200, kBoardLooks = 40;
constexpr std::int64_t kLongestDialogWait = 900;
constexpr int kConfirmationLooks = 40, kLooksPerCrashCheck = 3;
constexpr std::size_t kMostNames = 40;

constexpr const char* kImportScript =
    "app.userInterface.commandDefinitions.itemById('ImportSCHAndBRDCmd').execute()\nresult={'queued':True}";

constexpr const char* kNoAgentHint =
    "Do not drive the Open dialogs. When the parts are placed in the .brd (elements with an embedded library), call "
    "fusion_open_board {filePath:\"{}\"}: it instantiates them via newDesignFromLocal with NO dialogs and NO "
    "foreground. For 3D bodies embed packages3d and per-element package3d_urn in the .brd. As a last resort, fire "
    "'Commands.Start ImportSCHAndBRDCmd' through fusion_execute_text_command and drive the two dialogs in the "
    "foreground.";
constexpr const char* kUnreachableHint =
    "Retry in a moment; if it keeps failing, check Zurn Bridge is running (bridge_list) and let it respawn this "
    "bridge.";
constexpr const char* kApprove =
    "Zurn Bridge needs your OK to fill in Fusion's Open dialog for the EAGLE import: click Approve (1 hr, 24 hr or "
    "Auto) in the Zurn Bridge window, on its notification, or in Tessaly.";
constexpr const char* kNotApprovedHint =
    "Ask the user to click Approve in Zurn Bridge (or Tessaly), then run the import again. With approval on (Auto "
    "mode) the import needs no prompt.";
constexpr const char* kDialogsDriven =
    "Fusion's own Open dialogs (sch, then brd), driven in the background by accessible name; this is Autodesk's only "
    "route to a populated board from EAGLE source";
constexpr const char* kNoPartsHint =
    "The import opened documents but placed NONE of the parts the .brd carries (Fusion names the new design Untitled "
    "until it is saved). The usual causes are a library the .brd references that Fusion cannot resolve, or an "
    "inconsistent .sch/.brd pair: check the .brd's libraries block and fusion_check_dialogs. fusion_open_board "
    "{filePath} instantiates parts from a .brd whose elements embed their library.";
constexpr const char* kNotConfirmedHint =
    "Import fired + both Open dialogs driven, but the design did not confirm as electronics within the budget (a slow "
    "VM import can run longer). Poll fusion_get_app_state, and screenshot the Fusion hwnd reading screenshots[] for a "
    "blocking import dialog.";
constexpr const char* kImportedHint =
    "EAGLE design imported via Fusion's own ImportSCHAndBRDCmd (both Open dialogs driven in the background). It is now "
    "an electronics design in the PCB editor. Next: fusion_show_2d_board, then RATSNEST and 'AUTO ;' through "
    "fusion_electron_run to autoroute, and fusion_show_3d_board. board_info can read 0 right after import: verify by a "
    "screenshot of the Fusion window, or fusion_show_2d_board with WINDOW FIT. Missing 3D bodies? Run "
    "fusion_build_library_3d in this project: other libraries' urns do not resolve across projects.";

/// Into the record of the run that the arguments name, if there is one.
void note(const Json& args, HandlerContext& context, const Json& progress) {
  const std::string run_id = text_arg(args, "_runId");
  std::optional<Json> record = eagle_import_record(context.settings_dir(), run_id);
  if (!record) return;
  record->merge(progress);
  eagle_import_record_write(context.settings_dir(), run_id, *record);
}

Json reach_agent(HandlerContext& context) {
  for (int attempt = 1;; ++attempt) {
    const KeloAnswer status = kelo_post("status", Json::object(), context.caller(), kAgentSeconds);
    if (status) return status.value();
    if (attempt == kStatusAttempts)
      throw Refusal{failure(
          "kelo_unreachable",
          "Not started: the bridge could not reach Zurn Bridge, which it needs to fill in and close "
          "Fusion's Open dialog. No dialog was opened.",
          kUnreachableHint,
          {{"imported", Json::array()}, {"dialogOpened", false}, {"keloError", kelo_error_text(status.error())}})};
    sleep_secs(kBetweenLooks);
  }
}

/// The user may also switch approvals on by hand, while the request for one hangs.
bool wait_for_auto_approval(HandlerContext& context, double asked_at) {
  while (now_secs() - asked_at < kApprovalSeconds) {
    sleep_secs(kBetweenLooks);
    const KeloAnswer status = kelo_post("status", Json::object(), context.caller(), kAgentSeconds);
    if (status && shell_auto_approved(status.value())) return true;
  }
  return false;
}

void require_approval(const Json& args, HandlerContext& context) {
  if (shell_auto_approved(reach_agent(context))) return;
  note(args, context, Json::object({{"stage", "waiting_for_approval"}, {"tellUser", kApprove}}));
  const double asked_at = now_secs();
  const Json request = Json::object(
      {{"wait", true},
       {"timeoutSec", kApprovalSeconds},
       {"reason", "Fill in Fusion's Open dialog with the EAGLE .sch and .brd paths for the design import"}});
  const KeloAnswer answer = kelo_post("request_shell_approval", request, context.caller(), kApprovalSeconds + 20);
  const bool granted = answer ? answer.value()["granted"].is_true() || answer.value()["data"]["granted"].is_true()
                              : wait_for_auto_approval(context, asked_at);
  note(args, context, Json::object({{"stage", "started"}, {"approval", Json::object({{"granted", granted}})}}));
  if (granted) return;

  Json reported = Json::object();
  if (!answer)
    reported.set("error", kelo_error_text(answer.error()));
  else
    reported = answer.value()["data"].is_object() ? answer.value()["data"] : answer.value();
  throw Refusal{failure(
      "needs_approval",
      "Not started: the import fills Fusion's Open dialog, which needs Zurn Bridge's approval, and "
      "Zurn Bridge reported no approval (approvalAnswer has its reply). No dialog was opened.",
      kNotApprovedHint,
      {{"imported", Json::array()}, {"dialogOpened", false}, {"approvalAnswer", reported}, {"tellUser", kApprove}})};
}

/// Ends the import when Fusion refused for certain. After a lost connection or a time-out
/// the dialogs may come all the same.
void ask_fusion_to_import(HandlerContext& context) {
  Json answer = context.addin("run_modeling_script", Json::object({{"script", kImportScript}}));
  const bool may_have_run = answer.contains("commandRan") && !answer["commandRan"].is_false();
  if (!answer["success"].is_false() || may_have_run || addin_request_failed(answer)) return;
  answer.set("imported", Json::array());
  answer.set("dialogOpened", false);
  throw Refusal{answer};
}

int looks_for_schematic_dialog(const Json& args) {
  const std::int64_t seconds = int_arg(args, "_openDialogWaitSec", -1);
  if (seconds < 0) return kUsualLooks;
  return static_cast<int>(static_cast<double>(std::min(seconds, kLongestDialogWait)) / kSecondsBetweenLooks);
}

/// The new design's board, once it has its parts; else the one that stayed empty.
std::optional<ImportedBoard> wait_for_board(ImportRun& run, const std::string& board_file) {
  ImportedBoardSearch search(run.documents_before, board_file);
  for (int look = 1; look <= kConfirmationLooks; ++look) {
    sleep_secs(kBetweenLooks);
    if (look % kLooksPerCrashCheck == 0)
      stop_on_crash_dialog(run.context, "waiting for the imported design", run.imported);
    if (std::optional<ImportedBoard> board = search.look(run.context)) return board;
  }
  return search.empty_board();
}

/// Others than before once either was written anew.
std::vector<std::filesystem::file_time_type> last_writes(const EagleFiles& files) {
  std::error_code missing;
  return {std::filesystem::last_write_time(files.schematic, missing),
          std::filesystem::last_write_time(files.board, missing)};
}

/// It is the caller's, and takes the place of what these files were before. `is_as_files`: nobody has changed it yet.
Json note_imported(HandlerContext& context, const ImportedBoard& board, const EagleFiles& files, bool is_as_files) {
  Json design = Json::object({{"documentId", board.document["documentId"]},
                              {"calledAs", path_text(std::filesystem::path(files.schematic).stem())}});
  if (is_as_files)
    design.set("files", Json::object({{"SchematicProductType", files.schematic}, {"BoardProductType", files.board}}));
  return context.addin("note_opened", design);
}

Json finished(const Json& outcome, bool confirmed, bool stale_cancelled) {
  const std::int64_t expected = outcome["partsExpected"].as_int(), placed = outcome["partsPlaced"].as_int();
  const bool no_parts = placed == 0 && expected != 0;
  const bool done = confirmed && !no_parts;
  Json reply = Json::object({{"success", done}});
  reply.merge(outcome);
  reply.set("errorCode", nullptr);
  if (!done) {
    reply.set("errorCode", no_parts && outcome["imported"].size() == 2 ? "nothing_instantiated" : "import_not_ready");
    reply.set("error", fill("{}; {} of {} parts are on the board.",
                            {confirmed ? "The new design is open" : "No new design came up", std::to_string(placed),
                             std::to_string(expected)}));
  }
  reply.set("staleDialogCancelled", stale_cancelled);
  reply.set("dialogsDriven", kDialogsDriven);
  reply.set("statusVerb", "fusion_board_info");
  reply.set("_hint", done ? kImportedHint : no_parts ? kNoPartsHint : kNotConfirmedHint);
  return reply;
}

/// Two imports would fill in each other's dialogs, so the second waits, though not for ever. No other one begins while
/// the lock is held.
std::unique_lock<std::mutex> wait_for_other_imports() {
  static std::mutex one_at_a_time;
  std::unique_lock lock(one_at_a_time, std::defer_lock);
  const double deadline = now_secs() + kOtherImportSeconds;
  while (!lock.try_lock()) {
    if (now_secs() > deadline)
      refuse("import_running", "Not started: another EAGLE import is filling in Fusion's Open dialogs.",
             "fusion_eagle_import_status tells how far it is; run this one when that has ended.");
    sleep_secs(1);
  }
  return lock;
}

}  // namespace

Json import_eagle_files(const EagleFiles& files, const Json& args, HandlerContext& context) {
  if (!kelo_client_from_env())
    return failure("use_open_board_instead",
                   "kelo direct API unavailable - and this dialog-driven import FOREGROUNDS Fusion anyway.",
                   fill(kNoAgentHint, {files.board}));
  const std::unique_lock only_import = wait_for_other_imports();
  ImportRun run{.context = context, .number = begin_import()};
  run.keyboard_only = args["_forceTypeFallback"].is_true();
  require_approval(args, context);

  const std::optional<std::int64_t> stale = find_open_dialog(context);
  const bool stale_cancelled = stale && close_dialog(context, *stale).closed;
  run.documents_before = list_open_documents(context.addin_call()).value_or(Json::Array());
  restore_minimized_to_bottom(context, is_main_window_title);
  announce_dialog(context, kDialogSeconds);
  ask_fusion_to_import(context);

  note(args, context, Json::object({{"stage", "waiting_for_open_dialog"}}));
  const auto written = last_writes(files);
  drive_open_dialog_step(run, {"sch", files.schematic, looks_for_schematic_dialog(args)});
  drive_open_dialog_step(run, {"brd", files.board, kBoardLooks, true});

  const std::optional<ImportedBoard> board = wait_for_board(run, files.board);
  const Json::Array parts = board ? board->parts : Json::Array();
  const std::int64_t expected = count_board_parts(files.board);
  const bool is_as_files = std::ssize(parts) == expected && last_writes(files) == written;
  const Json noted = board ? note_imported(context, *board, files, is_as_files) : Json();
  Json names = Json::array();
  for (std::size_t i = 0; i < std::min(parts.size(), kMostNames); ++i) names.push_back(parts[i]["name"]);
  Json outcome = Json::object({{"imported", run.imported},
                               {"documentName", noted["data"]["documentName"].as_text()},
                               {"documentId", board ? board->document["documentId"] : Json()},
                               {"partsExpected", expected},
                               {"partsPlaced", parts.size()},
                               {"placed", names}});
  if (!noted["data"]["earlierCopies"].empty()) outcome.set("earlierCopies", noted["data"]["earlierCopies"]);
  if (!noted["warnings"].empty()) outcome.set("warnings", noted["warnings"]);
  note(args, context, outcome);
  return finished(outcome, board.has_value(), stale_cancelled);
}
