/*
 * Decides before a command whether Fusion can take it: an empty result lets it run, and anything
 * else is the answer the caller gets instead. The gate asks in turn about a closed Fusion, a
 * command at work, a sign-in and an answering add-in. Only when the add-in stays silent does it
 * look for a hang, dialogs, signs of life, a start under way and at last a missing add-in. The
 * order matters, since a later verdict rests on the earlier ones being ruled out. Some checks also
 * act: they start Fusion, expire dialogs or begin a restart, with locks in the shared lifecycle
 * state against doing so twice.
 */
#include "core/lifecycle/preflight_gate.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <vector>

#include "core/answer_due.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/assertions.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/screenshots.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/hung_fusion.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/state.h"
#include "core/lifecycle/timeout_diagnosis.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// Seconds after an automatic restart in which the gate begins no other, so that commands arriving
// while Fusion comes up again don't end it once more.
constexpr double kBetweenAutomaticRestarts = 240;
constexpr double kAnswerSeconds = 15;  // for telling that Fusion is still starting
// Caps the wait for another call's start, however far off the answer is due.
constexpr double kLongestStart = 3600;
// A command at work for fewer seconds than this isn't suspected of waiting behind a dialog.
constexpr double kLongCommand = 10;
/// For closing Fusion, moving a few files, and starting it again.
constexpr double kUserMovesFiles = 300;
/// Whoever moves files uses his mouse.
constexpr double kUserIsThere = 120;

constexpr const char* kNotInstalledHint =
    "Fusion 360 isn't installed. Do NOT tell the user to install it themselves - OFFER to install it FOR them and do "
    "it on a yes: the fusion-onboarding skill silent-installs Fusion + drives the Autodesk sign-in.";
constexpr const char* kNotRunningHint =
    "Call fusion_start to start Fusion 360, then wait for the add-in to become ready (fusion_start blocks until "
    "ready). Then retry this command.";
constexpr const char* kUserClosedError =
    "The user has closed Fusion, and may be moving back what it kept of his crashed work. '{}' was not run.";
constexpr const char* kUserClosedHint =
    "WAIT, and retry in a minute: he starts Fusion himself, and it offers him his work then. If he doesn't within 5 "
    "minutes, or leaves, this verb starts it. fusion_start does so at once: only when he says so.";
constexpr const char* kStartLog = "{} needs Fusion; it is closed - launching it (page issue #64)";
constexpr const char* kStartError =
    "Fusion was closed so the bridge tried to open it for you, and the launch did not come up: {}";
constexpr const char* kStartHint =
    "This is a launch failure, NOT a bad request - the command itself was never run. Check fusion_readiness "
    "(needsSignin true means Autodesk sign-in is blocking the launch, which is a human step). Pass noAutoStart:true to "
    "get the old refuse-immediately behaviour.";
constexpr const char* kBlockedError =
    "'{}' cannot run: a dialog is in front of Fusion ({}) and the bridge's safe expiry (rules, then WM_CLOSE) did not "
    "clear it. The bridge does not restart Fusion over a dialog.";
constexpr const char* kBlockedHint =
    "dialogs[] carries each box read through UIA: its text and its button names, plus the bridge's resolution when a "
    "rule matched. Answer it by name: desktop_ui_click {hwnd, name:\"<button>\"} for the button that does what you "
    "want (never a Save/Yes on a scratch document you do not own), or desktop_close_window {hwnd} to cancel. "
    "screenshots.windows is kelo's parent/child array for when the text is not enough. Then re-run the verb; never "
    "restart Fusion for this.";
constexpr const char* kExpiredError =
    "'{}' was blocked by a dialog ({}); the bridge expired it programmatically, and the add-in has not resumed "
    "answering yet.";
constexpr const char* kExpiredHint =
    "Re-run the verb in a few seconds. Nothing was restarted and nothing will be: the add-in was blocked by that "
    "dialog, not missing.";
/// Who quotes an error in one of his own loses its code, and knows by "main thread busy" that it will pass.
constexpr const char* kOthersError =
    "'{}' cannot run now (main thread busy): another verb is at work in a dialog of Fusion ({}).";
constexpr const char* kStartingStep = "Fusion is up - waiting for the Zurn add-in to serve";
constexpr const char* kStartingError = "Fusion is starting and its add-in does not serve yet, so '{}' was not run.";
constexpr const char* kStartingHint =
    "Poll fusion_readiness every ~10s until ready:true, then retry this verb. Do not start or restart Fusion.";
constexpr const char* kRestartingError =
    "Fusion is running without the Zurn add-in and no unsaved document belongs to the user, so the bridge is "
    "restarting Fusion itself (documents are saved first). No toast, no ask.";
constexpr const char* kForcedError =
    "Fusion is running without the Zurn add-in, and the restart policy is 'force', so the bridge is restarting Fusion "
    "itself, whatever is unsaved. No toast, no ask.";
constexpr const char* kRestartingHint = "Poll fusion_readiness; ready flips true in ~60-90s, then retry this verb.";
constexpr const char* kMissingError =
    "Fusion 360 is running but the ZurnBridge add-in is not responding - it was installed or updated while Fusion was "
    "already open, and Fusion only loads add-ins at launch.";
constexpr const char* kMissingHint =
    "ASK THE USER, do not silently restart their Fusion: show userMessage, and if documentsKnown say how many "
    "documents are open. On yes, call fusion_restart_for_addin {save:true} - it saves open documents, restarts Fusion, "
    "waits for the add-in and reports back. An AI driving with no human present may call it directly. (Legacy callers: "
    "this was errorCode fusion_addin_not_responding.)";
constexpr const char* kRestartByHandHint =
    "Show the user userMessage: only they can restart this Fusion, since there is no desktop agent through which its "
    "windows could be closed. Then poll fusion_readiness until ready:true, and retry this verb.";

/// Nothing: this check has no objection.
using Refusal = std::optional<Json>;

// Fusion is closed

Json not_installed() {
  return plain_failure("Fusion 360 is not installed on this machine.",
                       {{"errorCode", "fusion_not_installed"}, {"_hint", kNotInstalledHint}});
}

Json not_running() {
  return plain_failure("Fusion 360 is installed but not running.",
                       {{"errorCode", "fusion_not_running"}, {"_hint", kNotRunningHint}});
}

/// Somebody may have started Fusion a moment ago.
bool is_coming_up(HandlerContext& context) {
  // A Fusion that is really closed costs at least three seconds here. Each look accepts the
  // process, a main window or an answering add-in, as these don't appear at the same moment.
  for (int look = 0; look < 2; ++look) {
    sleep_secs(1.5);
    if (fusion_is_running(context) || fusion_windows(context).main || addin_health(context, 1.5)) return true;
  }
  return false;
}

/// A Fusion that came up now would take no notice of the files that he moves back.
bool user_needs_it_closed(HandlerContext& context) {
  // The add-in's last answer stands for the time at which Fusion was last known to run.
  const double ran_at = addin_answered_at(context);
  const double now = now_secs();
  // All four must hold. The third tells the user's closing from the bridge's own: if the add-in
  // last answered at 1000 and the bridge ended Fusion at 1010, it wasn't the user who closed it,
  // and nothing holds back the start.
  return now - ran_at < kUserMovesFiles && now - last_input_at(context) < kUserIsThere &&
         ran_at > context.program().lifecycle->ended_fusion_at && user_may_bring_work_back(context, ran_at);
}

Refusal start_for(HandlerContext& context, const std::string& command) {
  // Several commands may find Fusion closed at once; one of them starts it.
  const std::chrono::duration<double> patience(
      real_seconds(std::min(seconds_left(context) - kAnswerSeconds, kLongestStart)));
  // With 60 seconds left this waits at most 45, which leaves 15 for the answer; with 15 or fewer
  // left the lock is only tried. It is held until the function returns, so the whole start falls
  // under it.
  const std::unique_lock turn(context.program().lifecycle->starting, patience);
  // Without the turn, another call is still busy with the start; with it, that start may already
  // have succeeded. Either way this call starts nothing.
  if (!turn || fusion_is_running(context)) return std::nullopt;
  log_line(fill(kStartLog, {command}));
  const double began_at = now_secs();
  const Json started = handle_start(context);
  const double took = round_to(now_secs() - began_at, 1);
  const bool ok = started["success"].is_true();
  ledger_append(context.settings_dir(), "fusion_auto_started",
                Json::object({{"forCommand", command}, {"ok", ok}, {"tookSec", took}}));
  // A reported success counts only if the process is there as well.
  if (ok && fusion_is_running(context)) return std::nullopt;
  // At most 300 characters of the cause go into the error, with a stock text when the start gave
  // none.
  const std::string why = first_chars(text_member(started, "error", "no error reported"), 300);
  return failure("fusion_autostart_failed", fill(kStartError, {why}), {},
                 {{"autoStartAttempted", true}, {"autoStartSec", took}, {"_hint", kStartHint}});
}

// A restart under way, or a Fusion that somebody has just opened, looks closed for a moment, and a
// second start would get in its way; hence both are ruled out first. noAutoStart comes after them,
// so it refuses only when Fusion doesn't seem to be coming up by itself. The user's wish to keep
// it closed is asked about last, just before the start that it would prevent.
Refusal open_closed_fusion(HandlerContext& context, const std::string& command, const Json& args) {
  if (fusion_is_running(context)) return std::nullopt;
  if (!context.launcher()) return not_installed();
  if (Refusal refusal = refuse_while_restarting(context)) return refusal;
  if (is_coming_up(context)) return std::nullopt;
  if (args["noAutoStart"].is_true()) return not_running();
  if (user_needs_it_closed(context))
    return failure("fusion_not_running", fill(kUserClosedError, {command}), kUserClosedHint);
  return start_for(context, command);
}

// Fusion runs, and its add-in is silent

Refusal check_sign_in(HandlerContext& context, const std::string& command) {
  const FusionWindows fusion = fusion_windows(context);
  // Looked at before the longer wait for the add-in, because a sign-in needs a person and waiting
  // wouldn't help.
  if (!fusion.signing_in) return std::nullopt;
  ledger_append(context.settings_dir(), "signin_gate",
                Json::object({{"forCommand", command}, {"mainTitle", fusion.main_title}}));
  return needs_signin_reply(command, fusion.main_title);
}

// Dialogs

Json blocked_by(const std::vector<Json>& left, const Json& tried, const Json& capture, const std::string& command) {
  const Json popups = capture["ownedPopupCount"].as_int();
  return Json::object({{"success", false},
                       {"errorCode", "blocked_by_dialog"},
                       {"hostResponding", true},
                       {"dialogs", left},
                       {"expiryTried", tried},
                       {"screenshots", Json::object({{"mainWindow", capture["savedTo"]},
                                                     {"ownedPopupCount", popups},
                                                     {"windows", capture["screenshots"]}})},
                       {"error", fill(kBlockedError, {command, dialog_names(left)})},
                       {"_hint", kBlockedHint}});
}

Json behind_another_verb(const std::string& command, const std::vector<Json>& dialogs) {
  // Carries the code of a busy main thread, since the remedy is the same: wait a little and call
  // again.
  return failure("main_thread_busy", fill(kOthersError, {command, dialog_names(dialogs)}),
                 "Wait a few seconds, then call again; nothing of it was run.", {{"dialogs", dialogs}});
}

// The two members are never set together. Neither is set when no dialog was found, and the caller
// then has to look for another cause of the silence.
struct DialogCheck {
  bool cleared = false;  // there were dialogs, and the add-in answers again
  Refusal refusal;
};

// Finds the dialogs in front of Fusion and tries to expire them. Those of the user, or of a verb
// at work, are left untouched and lead to a refusal; that is settled before expiry begins, as a
// dialog once closed can't be given back.
DialogCheck clear_dialogs(HandlerContext& context, const std::string& command) {
  const std::vector<Json> found = detect_blocking_dialogs(context);
  if (found.empty()) return {};
  if (Refusal refusal = refuse_behind_users_dialog(command, found)) return {false, std::move(refusal)};
  if (others_work_in_fusion(context)) return {false, behind_another_verb(command, found)};
  const DialogExpiry expiry = expire_blocking_dialogs(context, found);
  // Taken after the attempt, so that the pictures show what is still in the way.
  const Json capture = screenshot_fusion(context);
  ledger_append(context.settings_dir(), "blocked_by_dialog",
                Json::object({{"forCommand", command},
                              {"before", dialog_titles(found)},
                              {"tried", expiry.tried},
                              {"after", dialog_titles(expiry.left)},
                              {"ownedPopups", capture["ownedPopupCount"].as_int()}}));
  // One dialog left is enough to refuse, even if others have gone.
  if (!expiry.left.empty()) return {false, blocked_by(expiry.left, expiry.tried, capture, command)};
  log_line(fill("{}: expired {} dialog(s) programmatically before running", {command, std::to_string(found.size())}));
  // With the dialogs gone the add-in may still need time to resume, so it gets up to 20 seconds.
  // If it stays silent, the caller is told to retry, and the command isn't run.
  if (addin_health_wait(context, 20)) return {true, std::nullopt};
  return {false, Json::object({{"success", false},
                               {"errorCode", "dialog_expired_retry"},
                               {"dialogsExpired", found},
                               {"expiryTried", expiry.tried},
                               {"error", fill(kExpiredError, {command, join(dialog_titles(found), ", ")})},
                               {"_hint", kExpiredHint}})};
}

/// A progress window goes by itself.
bool asks_something(const Json& dialog) { return dialog["buttons"] != Json::array({"Cancel"}); }

/// A command that runs for long may wait behind a dialog, and whoever waits for it would do so for ever.
Refusal check_running_command(HandlerContext& context, const std::string& command, const Json& status) {
  // Error boxes are answered only once the command has run for ten seconds, as the comparison on
  // the left decides first. If any were answered, they may have been what held it up, and the gate
  // has no further objection.
  if (status["elapsedSeconds"].as_double() < kLongCommand || !answer_error_boxes(context).empty()) return std::nullopt;
  std::vector<Json> dialogs = certain_dialogs(context);
  // A window whose only button is Cancel is dropped; one with OK and Cancel stays, because it
  // waits for a choice.
  std::erase_if(dialogs, [](const Json& dialog) { return !asks_something(dialog); });
  if (dialogs.empty()) return std::nullopt;
  if (Refusal refusal = refuse_behind_users_dialog(command, dialogs)) return refusal;
  // While others are at work the dialog may belong to their verb, so the caller is only told to
  // wait. Otherwise the busy reply names the dialogs.
  return others_work_in_fusion(context) ? behind_another_verb(command, dialogs) : main_thread_busy(status, dialogs);
}

/// The add-in answers, and yet a dialog may hold up Fusion's main thread: the command would wait behind it until its
/// time is up.
Refusal check_main_thread(HandlerContext& context, const std::string& command) {
  const WindowList fusion = list_fusion_windows(context);
  note_dialogs(context, fusion);
  // Without a Qt window or a Win32 dialog there is nothing to wait behind, and the add-in is
  // spared the two questions below.
  if (fusion_qt_windows(fusion.windows).empty() && list_win32_dialogs(fusion.windows).empty()) return std::nullopt;
  // If the add-in can tell the state of the application, the window that was found holds nothing
  // up.
  if (addin_app_state_quick(context)) return std::nullopt;
  // Only a main thread reported as blocked calls for clearing. Free, busy or no answer at all lets
  // the command go on.
  if (addin_health_get(context, 2).value_or(Json())["main_thread"] != Json("blocked")) return std::nullopt;
  // Whether dialogs were cleared or had gone by themselves makes no difference here: without a
  // refusal the command may run.
  return clear_dialogs(context, command).refusal;
}

// Fusion runs without its add-in

Json still_starting(HandlerContext& context, const std::string& command, double since) {
  // The progress counts from the start of Fusion, not from this command, so callers who poll see
  // one launch advance.
  const Json stats = cold_launch_stats(context.settings_dir());
  return Json::object({{"success", false},
                       {"errorCode", "fusion_starting"},
                       {"hostResponding", true},
                       {"progress", launch_progress(stats, since, now_secs(), kStartingStep)},
                       {"statusVerb", "fusion_readiness"},
                       {"error", fill(kStartingError, {command})},
                       {"_hint", kStartingHint}});
}

/// Whether this call started a restart; another may have done so a short while ago.
bool restart_for_addin(HandlerContext& context) {
  LifecycleState& state = *context.program().lifecycle;
  // The look at the last restart, the new one and its time belong under one lock; otherwise two
  // commands at once could both find the last one long past and each begin their own.
  const std::lock_guard lock(state.mutex);
  // After a restart at 1000, a call at 1239 is turned away and one at 1240 may go on.
  if (now_secs() - state.restarted_itself_at < kBetweenAutomaticRestarts) return false;
  if (!start_auto_addin_restart(context)) return false;
  // Noted only once a restart has begun, so that a failed attempt doesn't hold up the next for 240
  // seconds.
  state.restarted_itself_at = now_secs();
  return true;
}

}  // namespace

// There are three outcomes, and the command runs in none of them. A restart that is the user's
// affair is left to him, one that the policy allows is begun here, and otherwise the caller learns
// what to ask the user.
Json answer_without_addin(HandlerContext& context) {
  if (user_owns_restart(context)) return restart_owned_by_user();
  // Each question to the add-in is limited to 8 seconds, since it is silent already and the caller
  // is waiting.
  const Json info = addin_restart_info(
      context, Json::object({{"fireToast", true}}),
      [&](std::string_view command, const Json& args) { return addin_post(context, command, args, 8); });
  if (info["autoRestart"].is_true()) {
    // False when another restart began less than 240 seconds ago or this one couldn't be started.
    // The caller gets the same code either way and polls.
    const bool started = restart_for_addin(context);
    // The milder text says that nothing unsaved is the user's, which takes both a known list of
    // documents and none that was passed over. An unknown list alone leads to the text for a
    // forced restart.
    const bool loses_nothing = info["documentsKnown"].is_true() && info["userUnsavedIgnored"].empty();
    return failure(
        "addin_restarting", loses_nothing ? kRestartingError : kForcedError, {},
        {{"restartStarted", started}, {"userUnsaved", info["userUnsaved"].items()}, {"_hint", kRestartingHint}});
  }
  // The hint turns on whether there is a desktop agent: with one, the caller may restart Fusion
  // after a yes; without one, only the user can.
  return plain_failure(kMissingError, {{"errorCode", "addin_restart_required"},
                                       {"hostResponding", true},
                                       {"restartRequired", true},
                                       {"userMessage", info["userMessage"]},
                                       {"openDocuments", info["openDocuments"]},
                                       {"unsavedDocuments", info["unsavedDocuments"]},
                                       {"documentsKnown", info["documentsKnown"]},
                                       {"remedyVerb", "fusion_restart_for_addin"},
                                       {"toast", info["toast"]},
                                       {"_hint", kelo_client_from_env() ? kMissingHint : kRestartByHandHint}});
}

std::optional<Json> addin_preflight_gate(HandlerContext& context, const std::string& command, const Json& args) {
  if (Refusal refusal = open_closed_fusion(context, command, args)) return refusal;
  // A command at work explains a silent add-in, so this comes before the checks that would take
  // the silence for a hang or a missing add-in.
  if (const auto status = addin_busy_status(context)) return check_running_command(context, command, *status);
  if (Refusal refusal = check_sign_in(context, command)) return refusal;
  // An add-in that answers within five seconds ends the search here; only a dialog in front of the
  // main thread can still lead to a refusal.
  if (addin_health_wait(context, 5)) return check_main_thread(context, command);
  // Comes before the dialogs, because a hung Fusion couldn't respond to attempts at closing them.
  if (Refusal refusal = refuse_silent_fusion(context, Met::before_command)) return refusal;
  // After a clearing the refusal is empty and the command runs, since clear_dialogs has just had
  // an answer from the add-in. If no dialog was found, the silence has another cause and the
  // search goes on.
  if (const DialogCheck dialogs = clear_dialogs(context, command); dialogs.cleared || dialogs.refusal)
    return dialogs.refusal;
  const auto evidence = addin_alive_evidence(context, context.host().fusion_pids());
  // Looking for hangs and dialogs takes time, in which the add-in may have come up.
  if (addin_health(context, 1)) return std::nullopt;
  // Signs of life mean a busy add-in, not a missing one. Without this line the gate could go on to
  // restart a Fusion that is at work.
  if (evidence) return addin_busy_reply(context, command, *evidence);
  if (!fusion_is_running(context)) return open_closed_fusion(context, command, args);  // somebody has just ended it
  // A time comes back only while the start is younger than the longest launch to be expected, 180
  // seconds if none was measured. After that the add-in counts as missing.
  if (const auto since = fusion_starting_since(context)) return still_starting(context, command, *since);
  return answer_without_addin(context);
}
