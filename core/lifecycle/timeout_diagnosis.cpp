/*
 * Finds out why an add-in command timed out, and answers with a failure that tells the caller
 * whether to wait, retry, deal with a dialog or restart. addin_command_gate first records
 * screenshots and the add-in's health, then takes one of two paths. If the add-in reports ok, its
 * main thread is examined: error boxes, a running command, then dialogs, which may be closed. If
 * not, signs of life are sought, and only when none is found is the add-in called gone.
 */
#include "core/lifecycle/timeout_diagnosis.h"

#include <algorithm>
#include <vector>

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/assertions.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/screenshots.h"
#include "core/lifecycle/hung_fusion.h"
#include "core/lifecycle/probes.h"
#include "core/records/ledger.h"
#include "os-win/os_host.h"

namespace {

// For a timeout without a visible cause: nothing is queued and the main thread isn't reported as
// blocked.
constexpr const char* kTimeoutMessage =
    "Command '{}' timed out but the add-in reports main thread is {}. The command may be long-running or stuck.";
// The default in main_thread_busy. kMayAskHint replaces it when dialogs are up, since waiting
// alone may then not help.
constexpr const char* kMainThreadBusyHint =
    "Add-in is busy with a long-running command. Do NOT retry add-in commands. Do NOT press Escape — the add-in is "
    "working, not stuck on a dialog. Commands that still work: fusion_window_info, fusion_screenshot_fusion, "
    "fusion_click_fusion, fusion_send_key, fusion_close_window.";
constexpr const char* kMayAskHint =
    "A dialog is up while the command runs (blockingDialogs), and may be what it waits for. READ it: "
    "fusion_check_dialogs tells its text and buttons. A progress window goes by itself; a question waits for its "
    "answer, which fusion_click_fusion {\"name\": \"<button>\"} gives. Do NOT retry add-in commands before.";
// Also used when error boxes were answered, not only after expire_blocking_dialogs.
constexpr const char* kExpiredError =
    "'{}' timed out behind a dialog ({}); the bridge expired it programmatically (rules, then WM_CLOSE). Re-run the "
    "verb.";
constexpr const char* kExpiredHint =
    "The dialog is gone and Fusion answers again: re-run the same verb now. Nothing was restarted.";
// The second gap has no space before it because kDialogSuffix brings its own. The third takes the
// distinct resolutions.
constexpr const char* kDialogMessage =
    "The ZurnBridge add-in is alive but its main thread is blocked by a modal dialog: {}.{} {}";
constexpr const char* kDialogSuffix =
    " The bridge will NOT restart Fusion over a dialog: dialogs[] carries each box's text and buttons read through "
    "UIA; answer it by button name (desktop_ui_click {hwnd, name}) or cancel it (desktop_close_window {hwnd}), then "
    "re-run the verb.";
// For a blocked thread without any dialog left to name. It advises waiting, because a queue alone
// doesn't show that something is broken.
constexpr const char* kStuckMessage =
    "The ZurnBridge add-in is alive but its main thread takes up no work (status: {}, pending: {}), and no dialog is "
    "to be seen. Fusion most likely works on something, or through a queue of commands: WAIT and poll "
    "fusion_readiness. Do NOT press Escape: it would end the command that the user is in.";
constexpr const char* kQueuedError =
    "The add-in is BUSY running a long command, not dead - your command is queued behind it.";
// Goes with a silent add-in whose busy status can still be read, so the command is waiting and not
// lost.
constexpr const char* kQueuedHint =
    "Do NOT restart Fusion and do not treat this as a crash. Fusion runs one command at a time on its main thread, and "
    "some surfaces genuinely take minutes (a staged first-open has measured 546s here). WAIT and re-poll - "
    "fusion_state answers while the add-in is busy and reports mainThreadBusy with the running command. Only treat it "
    "as broken if elapsedSeconds keeps climbing past what fusion_state.timings says this machine has ever taken.";
/// Safe to follow: fusion_stop closes nothing that holds unsaved work.
constexpr const char* kGoneHint =
    "Fix it YOURSELF - never ask the user: restart Fusion via fusion_stop + fusion_start (the bridge installs the "
    "add-in to ALL Fusion add-in dirs incl. %APPDATA%\\Autodesk\\FusionAddins, and runOnStartup reloads it). The host "
    "process IS responding - this is the add-in only, so no dialog is implied.";

/// What is to be seen, before any of it is touched.
struct Scene {
  Json shots;
  Json health;  // null when the add-in doesn't answer
};

// Has to run before the diagnosis, which may answer boxes and close dialogs: afterwards the
// pictures would no longer show what was in the way.
Scene look_around(HandlerContext& context) {
  Scene scene;
  scene.shots = screenshot_with_dialogs(context, 2);
  scene.health = addin_health_get(context, 2).value_or(Json());
  return scene;
}

// The add-in answers

std::string main_thread_of(const Json& health) { return text_member(health, "main_thread", "unknown"); }

Json no_reason_found(const std::string& command, const Scene& scene) {
  return plain_failure(
      "addin_command_timeout",
      {{"message", fill(kTimeoutMessage, {command, main_thread_of(scene.health)})},
       {"data", Json::object({{"command", command}, {"health", scene.health}, {"postOpenScreenshot", scene.shots}})}});
}

// `found` are the dialogs that have gone. They are written to the ledger and returned, so that the
// caller learns what was closed on its behalf. The error code asks for the same command again.
Json dialogs_cleared(HandlerContext& context, const std::string& command, const std::vector<Json>& found,
                     const DialogExpiry& expiry) {
  const std::vector<std::string> titles = dialog_titles(found);
  ledger_append(context.settings_dir(), "dialog_expired_after_timeout",
                Json::object({{"forCommand", command}, {"dialogs", titles}, {"tried", expiry.tried}}));
  return Json::object({{"success", false},
                       {"errorCode", "dialog_expired_retry"},
                       {"dialogsExpired", found},
                       {"expiryTried", expiry.tried},
                       {"error", fill(kExpiredError, {command, join(titles, ", ")})},
                       {"_hint", kExpiredHint}});
}

// Dialogs of one kind share their advice, so each text appears once, in the order first met: A, B,
// A becomes "A B".
std::string resolutions_of(const std::vector<Json>& dialogs) {
  std::vector<std::string> texts;
  for (const Json& dialog : dialogs)
    if (const std::string& text = dialog["resolution"].as_text();
        std::find(texts.begin(), texts.end(), text) == texts.end())
      texts.push_back(text);
  return join(texts, " ");
}

// `dialogs` are those that are still open. An empty list switches to kStuckMessage, which reports
// the thread's state and the number of waiting commands instead.
Json main_thread_blocked(const std::string& command, const Scene& scene, const std::vector<Json>& dialogs) {
  const std::string message =
      dialogs.empty() ? fill(kStuckMessage,
                             {main_thread_of(scene.health), std::to_string(scene.health["pending_commands"].as_int())})
                      : fill(kDialogMessage, {dialog_names(dialogs), kDialogSuffix, resolutions_of(dialogs)});
  return plain_failure("addin_main_thread_blocked", {{"message", message},
                                                     {"blockingDialogs", dialogs},
                                                     {"data", Json::object({{"command", command},
                                                                            {"health", scene.health},
                                                                            {"blockingDialogs", dialogs},
                                                                            {"postOpenScreenshot", scene.shots}})}});
}

// Each step answers as soon as it has an explanation. Those that leave dialogs to the user come
// before the one that expires them.
Json diagnose_main_thread(HandlerContext& context, const std::string& command, const Scene& scene) {
  const bool blocked = scene.health["main_thread"] == Json("blocked");
  // Either sign is enough to look further. No waiting commands and a thread that isn't "blocked"
  // end here; 3 waiting commands go on, and so does "blocked" with none.
  if (scene.health["pending_commands"].as_int() <= 0 && !blocked) return no_reason_found(command, scene);
  // These boxes are already answered when the call returns, so there is no expiry to report and an
  // empty one is passed.
  if (const auto boxes = answer_error_boxes(context); !boxes.empty())
    return dialogs_cleared(context, command, boxes, {});
  // While a command runs, a dialog may belong to it, such as a progress window. Dialogs are
  // therefore only reported in this branch and not expired.
  if (const auto status = addin_busy_status(context)) {
    const std::vector<Json> dialogs = certain_dialogs(context);
    if (auto refusal = refuse_behind_users_dialog(command, dialogs)) return *std::move(refusal);
    return main_thread_busy(*status, dialogs);
  }

  const std::vector<Json> found = detect_blocking_dialogs(context);
  // Must come before the expiry, which would otherwise close a dialog that the user is in.
  if (auto refusal = refuse_behind_users_dialog(command, found)) return *std::move(refusal);
  const DialogExpiry expiry = expire_blocking_dialogs(context, found);
  // Both conditions count. With 2 found and none left, the way is free; with 1 left, the reply
  // names that one. With none found, `left` is empty as well, but nothing was cleared, so the
  // thread is reported as stuck.
  if (!found.empty() && expiry.left.empty()) return dialogs_cleared(context, command, found, expiry);
  return main_thread_blocked(command, scene, expiry.left);
}

// The add-in is silent

Json queued_behind(const Json& status) {
  return plain_failure(kQueuedError, {{"errorCode", "fusion_addin_busy"},
                                      {"busyCommand", status["busyCommand"]},
                                      {"elapsedSeconds", status["elapsedSeconds"]},
                                      {"hostResponding", true},
                                      {"_hint", kQueuedHint}});
}

// The last resort of diagnose_silence. hostResponding is true here because refuse_silent_fusion
// has raised no objection before.
Json addin_gone() {
  return plain_failure("ZurnBridge add-in not responding (it may have crashed).",
                       {{"errorCode", "fusion_addin_not_responding"}, {"hostResponding", true}, {"_hint", kGoneHint}});
}

// Goes from the most harmless explanation to the worst: a running command, a silent Fusion, other
// evidence that the add-in lives. The advice to restart comes only after all three, because a
// restart would end a command that is merely slow.
Json diagnose_silence(HandlerContext& context, const std::string& command) {
  if (const auto status = addin_busy_status(context)) return queued_behind(*status);
  if (auto refusal = refuse_silent_fusion(context, Met::after_timeout)) return *std::move(refusal);
  if (const auto evidence = addin_alive_evidence(context, context.host().fusion_pids()))
    return addin_busy_reply(context, command, *evidence);
  return addin_gone();
}

}  // namespace

// Some replies carry their code in errorCode and a sentence in error, others the code itself in
// error, such as "addin_command_timeout". The result refers into `diagnosis`, so that must outlive
// it.
const Json& diagnosis_code(const Json& diagnosis) {
  return diagnosis["errorCode"].is_text() ? diagnosis["errorCode"] : diagnosis["error"];
}

// `status` is the add-in's busy status. An unknown command is named "unknown" in the text, while
// the busyCommand field passes on what the status holds.
Json main_thread_busy(const Json& status, const std::vector<Json>& dialogs) {
  Json reply = plain_failure(fill("Fusion main thread busy — {} running for {}s.",
                                  {text_member(status, "busyCommand", "unknown"), json_text(status["elapsedSeconds"])}),
                             {{"errorCode", "main_thread_busy"},
                              {"busyCommand", status["busyCommand"]},
                              {"elapsedSeconds", status["elapsedSeconds"]},
                              {"_hint", kMainThreadBusyHint}});
  if (!status["walkProgress"].is_null()) reply.set("progress", status["walkProgress"]);
  // A running command with a dialog may be waiting for an answer, so the hint changes from leaving
  // it alone to reading the dialog first.
  if (!dialogs.empty()) {
    reply.set("blockingDialogs", dialogs);
    reply.set("_hint", kMayAskHint);
  }
  return reply;
}

Json addin_command_gate(HandlerContext& context, const std::string& command) {
  const Scene scene = look_around(context);
  // An add-in that didn't answer has null health, which isn't "ok" either, so it takes the silent
  // path together with one that reports another status.
  return scene.health["status"] == Json("ok") ? diagnose_main_thread(context, command, scene)
                                              : diagnose_silence(context, command);
}
