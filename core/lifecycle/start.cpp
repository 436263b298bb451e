/*
 * Brings Fusion up, or reuses the one that runs, and tells the caller how far that got.
 * handle_start holds one lock for the whole run and sends a running Fusion through warm_start,
 * which gives a reply when the add-in is alive or the restart isn't the program's to make. It
 * gives nothing when Fusion is still starting or has just been ended, and cold_start takes over.
 * That one launches if no process runs, clears dialogs and waits for the add-in within a time
 * budget. If the budget runs out first, the reply is a success marked stillLaunching, and the
 * caller is expected to poll.
 */
#include "core/lifecycle/start.h"

#include <algorithm>
#include <optional>

#include "core/answer_due.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_files.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/activity.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialog_rules.h"
#include "core/desktop/dialogs.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/installation.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/preflight_gate.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/state.h"
#include "core/lifecycle/stop.h"
#include "core/lifecycle/window_size.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kNotInstalledHint =
    "Fusion 360 isn't installed. Do NOT tell the user to install it themselves - OFFER to install it FOR them and do "
    "it on a yes: the fusion-onboarding skill silent-installs Fusion + drives the Autodesk sign-in. (For a plain 'what "
    "EDA tools are installed' check, kelo's bridge_readiness reports this cleanly without erroring.)";
constexpr const char* kBusyError =
    "Fusion is running and the add-in is BUSY with a long command - NOT restarting it. Waiting is the remedy here, not "
    "a relaunch.";
constexpr const char* kBusyHint =
    "Do NOT call fusion_start again on this - it is exactly how a healthy run gets killed. Poll fusion_readiness (it "
    "answers while the add-in is busy) and compare elapsedSeconds against fusion_state.timings for this machine; only "
    "past roughly 2x p90 is a restart justified.";
constexpr const char* kBusyLaterError =
    "Fusion is running and the add-in reported BUSY during the persistence re-probe - NOT restarting it.";
constexpr const char* kBusyLaterHint =
    "Do NOT call fusion_start again - poll fusion_readiness and wait; a busy add-in answers again when its command "
    "finishes.";
constexpr const char* kSilentLog =
    "warm start found NO add-in after a ~30s persistence window (never busy, never answered) - restarting Fusion so "
    "the add-in loads (issue #39, #41 busy guard, + the 2026-08-22 library-matrix persistence gate)";
constexpr const char* kNotStartedHint =
    "The install is COMPLETE - do NOT re-stream. Retry fusion_start (it now picks the FusionLauncher.exe that has its "
    ".ini beside it; a stale lock from a just-killed instance also clears on a retry). If it keeps failing, "
    "fusion_kill then wait a few seconds before fusion_start.";
constexpr const char* kIncompleteError =
    "Fusion launch failed: the streamed install is INCOMPLETE (no Fusion360.exe yet).";
constexpr const char* kIncompleteHint =
    "AUTO-RECOVERED: dismissed the launch-error dialog and removed the partial webdeploy dir(s). Re-run "
    "fusion_install_fusion, then WAIT for fusion_readiness to report installed:true BEFORE fusion_start - starting "
    "mid-stream is what corrupts the install.";
constexpr const char* kBlockedOutput =
    "Fusion 360 launched but a MODAL DIALOG is blocking the UI. This is likely the 'Recovered Documents' dialog from a "
    "previous crash. Take a screenshot with desktop_screenshot_window to see what's showing, then dismiss it manually "
    "or use fusion_dismiss_recovery.";
constexpr const char* kBackgroundHint =
    "Fusion was launched IN THE BACKGROUND (minimized, foreground-lock on) so it does not steal the user's focus - do "
    "NOT foreground it. ";
// This text and kNoEstimateHint break off after "This is ", and kWhatNextHint goes on with "NOT a
// failure". still_launching_hint joins them in that order, so neither half can be reworded alone.
constexpr const char* kEstimateHint =
    "The add-in isn't up yet - about {}s remaining by this machine's own measured history (read progress.percent / "
    "progress.etaSec on this response; the estimate is revised as the launch proceeds). This is ";
constexpr const char* kNoEstimateHint =
    "The add-in isn't up yet and this machine has no measured launch history yet, so progress.confidence is 'typical' "
    "until it learns. This is ";
constexpr const char* kWhatNextHint =
    "NOT a failure and NOT a retry-able timeout: do NOT re-call fusion_start. WHAT HAPPENS NEXT: POLL fusion_readiness "
    "every ~10s; it returns needsSignin/updating if something is mid-flight, and ready:true when it is drivable - then "
    "run your fusion_* verbs. NEVER poll blind past ~2 min: desktop_screenshot_window the Fusion hwnd and READ the "
    "response's screenshots[] array - every OWNED POPUP rides back as its own child shot (this is how you SEE a "
    "blocking dialog; never desktop_screenshot_screen, the user is doing other things).";
constexpr const char* kStillStreamingHint =
    "Fusion's installer is still at work and was left alone. Poll fusion_readiness until installed:true, then call "
    "fusion_start.";

constexpr double kFocusGuardSeconds = 150;
constexpr double kDialogsSeconds = 300;
// Taken off the caller's remaining time in cold_start, so that the wait ends while there is still
// time to answer.
constexpr double kAnswerSeconds = 15;

// The moment from which progress and launch timings are measured. cold_start moves it back when an
// earlier call began the launch.
struct Start {
  double at;
  std::string launcher;
};

Json not_installed() {
  return plain_failure("Fusion 360 is not installed on this machine.",
                       {{"errorCode", "fusion_not_installed"}, {"_hint", kNotInstalledHint}});
}

// Fusion runs already

Json warm_ready(HandlerContext& context, const Start& start) {
  return Json::object({{"success", true},
                       {"output", "Fusion 360 is already running."},
                       {"addinConnected", true},
                       {"alreadyRunning", true},
                       {"startKind", "warm"},
                       {"progress", launch_done_progress(start.at, "Fusion is already running - reusing it", "warm")},
                       {"timings", launch_timing_stats(context.settings_dir())},
                       {"resolvedPath", start.launcher}});
}

// Serves both findings of a busy add-in, at first look and during the longer wait. They share the
// error code, by which handle_start recognises them, and differ in text.
Json warm_busy_reply(const Json& status, const char* error, const char* hint) {
  return plain_failure(error, {{"errorCode", "fusion_addin_busy"},
                               {"busyCommand", status["busyCommand"]},
                               {"elapsedSeconds", status["elapsedSeconds"]},
                               {"alreadyRunning", true},
                               {"startKind", "warm"},
                               {"_hint", hint}});
}

// For replies built by helpers that don't know they are used on a Fusion that already runs.
Json marked_warm(Json reply) {
  reply.set("alreadyRunning", true);
  reply.set("startKind", "warm");
  return reply;
}

/// Gives a silent add-in half a minute more; the answer when it turns out to be alive.
std::optional<Json> wait_for_silent_addin(HandlerContext& context, const Start& start) {
  ledger_append(context.settings_dir(), "fusion_restart_for_silent_addin_considered",
                Json::object({{"reason", "running but add-in not answering; entering persistence gate"}}));
  // The three sleeps alone take 24 seconds, and the health checks come on top. One failed check
  // proves little, because an add-in that is loading or held up by a command is silent too, and
  // taking it for dead would end a working Fusion.
  for (int pass = 0; pass < 3; ++pass) {
    sleep_secs(8);
    if (addin_health_wait(context, 5)) return warm_ready(context, start);
    // Being busy is a sign of life, so it ends the wait at once instead of counting as another
    // silent pass.
    if (const auto status = addin_busy_status(context))
      return warm_busy_reply(*status, kBusyLaterError, kBusyLaterHint);
  }
  // The last look before the add-in is given up: other signs of life from the running processes
  // still prevent a restart.
  if (const auto evidence = addin_alive_evidence(context, context.fusion_pids()))
    return marked_warm(addin_busy_reply(context, "start", *evidence));
  // Nothing means that no sign of life was found, which lets warm_start go on towards ending
  // Fusion.
  return std::nullopt;
}

/// Closes a Fusion whose add-in never loaded. The refusal when somebody's work may be at risk.
std::optional<Json> end_fusion_without_addin(HandlerContext& context) {
  // Both refusals have to come before the stop, since nothing after it can give back what closing
  // Fusion would lose.
  if (auto refusal = refuse_beside_second_fusion(context)) return marked_warm(*std::move(refusal));
  if (user_decides_on_restart(context)) return marked_warm(answer_without_addin(context));
  log_line(kSilentLog);
  // Taken before the stop, because afterwards the processes may be gone and could no longer be
  // listed for see_fusion_end or end_processes.
  const FusionProcesses processes = fusion_processes(context);
  const Stop stop = stop_fusion(context, Json::object({{"skipCleanClose", true}, {"closeTimeoutSec", 60}}));
  // A Fusion that is gone is merely noted as ended. One that withstood the stop is ended by force
  // only if nothing was at risk or the policy is force. Otherwise the stop's own reply goes to the
  // caller and Fusion stays open.
  if (stop.outcome == StopOutcome::stopped || stop.outcome == StopOutcome::not_running)
    see_fusion_end(context, processes);
  else if (stop.nothing_at_risk || restart_policy(context.settings_dir()) == RestartPolicy::force)
    end_processes(context, processes);
  else
    return marked_warm(stop.reply);
  // Leaves a just-ended instance time to let go of its lock, which could make the launch that
  // follows fail.
  sleep_secs(3);
  return std::nullopt;
}

/// Nothing when Fusion is still starting, or had to be ended and must be launched anew.
std::optional<Json> warm_start(HandlerContext& context, const Start& start) {
  // The order runs from harmless to drastic: each check below can only spare Fusion, and ending it
  // is what remains when none of them applies.
  if (addin_health_wait(context, 5)) {
    // Recorded as "warm", apart from the "cold" launches, since reusing a running Fusion says
    // nothing about how long a launch takes.
    timing_record(context.settings_dir(), "launch", now_secs() - start.at, "warm");
    return warm_ready(context, start);
  }
  if (const auto status = addin_busy_status(context)) return warm_busy_reply(*status, kBusyError, kBusyHint);
  if (user_owns_restart(context)) return restart_owned_by_user({{"alreadyRunning", true}, {"startKind", "warm"}});
  // Comes before the long wait, so that a Fusion standing at its sign-in isn't taken for one with
  // a dead add-in and closed under the user's hands.
  if (const FusionWindows fusion = fusion_windows(context); fusion.signing_in)
    return marked_warm(needs_signin_reply("fusion_start", fusion.main_title));
  if (auto reply = wait_for_silent_addin(context, start)) return reply;
  // A launch under way isn't a fault. cold_start then finds the process running, skips its own
  // launch and joins the wait.
  if (fusion_starting_since(context)) return std::nullopt;
  return end_fusion_without_addin(context);
}

// Fusion is closed

Json launch_refused(const HostError& error) {
  return plain_failure(fill("Failed to launch Fusion 360: {}({})", {error.kind, json_text(error.message)}));
}

bool wait_for_process(HandlerContext& context) {
  // 60 looks half a second apart make about 30 seconds, the figure that no_process gives in its
  // message. Change both together.
  for (int look = 0; look < 60; ++look) {
    if (fusion_is_running(context)) return true;
    sleep_secs(0.5);
  }
  return false;
}

/// Closes what the launcher says about a failed launch; the title of the last such window.
Json close_launch_errors(HandlerContext& context) {
  // Stays null when no window matches, and no_process tells by that whether to mention a dismissed
  // dialog.
  Json title;
  for (const ClassifiedWindow& window : list_dialogs(context, WindowSearch::desktop)) {
    // Either sign is enough, the category or the words in the title, so an error window that the
    // rules don't classify is still found.
    if (window.category != "launch_error" && !contains(lower(window.title), "streamed application")) continue;
    if (window.hwnd) request_close(context, *window.hwnd, 10);
    title = window.title;
  }
  return title;
}

Json no_process(HandlerContext& context) {
  const Json dialog = close_launch_errors(context);
  OsHost& host = context.host();
  // With Fusion360.exe present the remedy is another try. Without it the installation is
  // incomplete, and starting again would fail the same way.
  if (host.fusion_installed())
    return plain_failure(
        fill("Fusion is INSTALLED (Fusion360.exe present) but did not start within 30s{}.",
             {dialog.is_null() ? "" : " - a launch-error dialog was dismissed"}),
        {{"errorCode", "fusion_launch_failed"}, {"installed", true}, {"dialog", dialog}, {"_hint", kNotStartedHint}});
  // An installer that is still at work needs the folders that look left over.
  const bool streaming = installer_is_running(host);
  // Stays an empty list while an installer runs, and the reply then carries the hint to wait
  // instead of the one that speaks of removed folders.
  Json removed = Json::array();
  if (!streaming)
    for (const auto& folder : host.clean_partial_webdeploy_dirs()) removed.push_back(path_text(folder));
  return plain_failure(kIncompleteError, {{"errorCode", "fusion_incomplete_install"},
                                          {"cleanedWebdeployDirs", removed},
                                          {"dialog", dialog},
                                          {"_hint", streaming ? kStillStreamingHint : kIncompleteHint}});
}

/// The answer when Fusion's process didn't come up.
std::optional<Json> launch(HandlerContext& context) {
  deploy_addin(context.host());  // Fusion loads it only now
  if (const auto error = context.host().launch_fusion()) return launch_refused(*error);
  context.host().keep_fusion_in_background(kFocusGuardSeconds, true);
  expect_dialogs(context, kDialogsSeconds);
  if (!wait_for_process(context)) return no_process(context);
  // Gives the new process time to put up its first windows before cold_start looks for dialogs to
  // close.
  sleep_secs(5);
  return std::nullopt;
}

/// While it changes over to another build, Fusion ends and comes back by itself.
bool has_ended_for_good(HandlerContext& context) {
  OsHost& host = context.host();
  // The process alone would mislead: during an update there can be a moment without one, while the
  // launcher or the updater is still at work. Reporting failure then would invite a second launch
  // into the middle of the change.
  return !fusion_is_running(context) && !host.any_runs({"FusionLauncher.exe"}) && !host.fusion_updates_itself();
}

Json ended_while_starting() {
  return plain_failure("Fusion started, and ended again before its add-in answered.",
                       {{"errorCode", "fusion_launch_failed"}, {"installed", true}, {"_hint", kNotStartedHint}});
}

void close_safe_dialogs(HandlerContext& context) {
  // A window is closed only if its category is in this set, it has a handle, it isn't the user's
  // own and the user isn't at it. The search covers the whole desktop, so dropping one of these
  // tests could close something he is using.
  const std::vector<std::string> safe = dialog_rule_sets("AUTO_DISMISS");
  for (const ClassifiedWindow& window : list_dialogs(context, WindowSearch::desktop))
    if (window.hwnd && std::find(safe.begin(), safe.end(), window.category) != safe.end() &&
        !is_users_dialog(context, *window.hwnd) && !user_is_at(context, *window.hwnd))
      request_close(context, *window.hwnd, 10);
}

struct ReadyWait {
  bool ready = false;
  bool recovery_dismissed = false;
};

ReadyWait wait_until_ready(HandlerContext& context, double deadline) {
  ReadyWait wait;
  // A deadline that has already passed means no look at all and a result of not ready, even if the
  // add-in would answer.
  while (now_secs() < deadline) {
    // While a dialog is up, the add-in can't answer.
    const bool blocked = fusion_windows(context).popup.has_value();
    // Cheap tests come first. Health shows that the add-in's server answers, which it does even
    // while the main thread is held up, so the application state must also answer, twice in a row,
    // before Fusion counts as ready.
    if (!blocked && addin_health(context, 1.5) && addin_app_state_streak(context, 2, 1.5)) {
      wait.ready = true;
      break;
    }
    // Tried in each pass that isn't ready, since the dialog can come up late. Once one was
    // dismissed the flag stays true, whatever later passes find.
    wait.recovery_dismissed |= handle_dismiss_recovery(context, 5).dismissed;
    // Looks again sooner while a dialog is up, because closing it may be all that was missing.
    sleep_secs(blocked ? 1 : 2.5);
  }
  return wait;
}

void size_window(HandlerContext& context) {
  if (!window_sizing_is_on(context.settings_dir())) return;
  const Json result = size_fusion_window(context);
  if (result["sized"].is_true()) log_line("window sized: " + text_member(result, "why"));
}

std::string ready_output(const RecoveryRelocation& recovery, bool recovery_dismissed) {
  std::string output = "Fusion 360 launched successfully.";
  // With nothing moved the sentence is left out. With 2 files moved it begins "Relocated 2
  // recovery file(s) to", followed by the folder.
  if (recovery.moved > 0)
    output += fill(" Relocated {} recovery file(s) to {} (preserved for manual recovery if needed).",
                   {std::to_string(recovery.moved), recovery.dest ? path_text(*recovery.dest) : "None"});
  if (recovery_dismissed) output += " Dismissed 'Recovered Documents' dialog.";
  return output;
}

Json cold_ready(HandlerContext& context, const Start& start, const RecoveryRelocation& recovery,
                bool recovery_dismissed) {
  size_window(context);
  // One more try, as a recovery dialog may have appeared since the last pass of the wait. An
  // earlier dismissal stays recorded.
  recovery_dismissed |= handle_dismiss_recovery(context, 5).dismissed;
  // Asked anew after sizing and dismissing. Without an answer the reply is still a success, but
  // its output tells of a blocking dialog and dialogBlocking is true.
  const bool answers = addin_app_state_quick(context);
  // Counts from the launch, not from this call: if an earlier call launched at 1000, and this one
  // came at 1045 and is ready at 1070, then 70 seconds are recorded, not 25. Later estimates
  // depend on that.
  timing_record(context.settings_dir(), "launch", now_secs() - start.at, "cold");
  (void)prefs_set(context.settings_dir(), "launchStartedAt", nullptr);
  return Json::object({{"success", true},
                       {"output", answers ? ready_output(recovery, recovery_dismissed) : kBlockedOutput},
                       {"addinConnected", true},
                       {"dialogBlocking", !answers},
                       {"recoveryDialogDismissed", recovery_dismissed},
                       {"recoveryFilesRelocated", recovery.moved},
                       {"recoveryFilesPath", recovery.to_json()["dest"]},
                       {"startKind", "cold"},
                       {"progress", launch_done_progress(start.at, "Fusion is up and the add-in is serving", "cold")},
                       {"timings", launch_timing_stats(context.settings_dir())},
                       {"resolvedPath", start.launcher}});
}

std::string still_launching_hint(HandlerContext& context, bool measured, const Json& progress) {
  std::string hint = kBackgroundHint;
  if (const auto sentence = launch_time_sentence(context.settings_dir())) hint += *sentence + ". ";
  // The remaining seconds are named only if this machine has at least one cold launch on record.
  // Otherwise the text says that there is no history yet.
  hint += measured ? fill(kEstimateHint, {std::to_string(progress["etaSec"].as_int())}) : kNoEstimateHint;
  return hint + kWhatNextHint;
}

Json still_launching(HandlerContext& context, const Start& start, const RecoveryRelocation& recovery) {
  const Json stats = cold_launch_stats(context.settings_dir());
  const Json progress =
      launch_progress(stats, start.at, now_secs(), "Fusion is starting - waiting for the Zurn add-in to serve");
  if (shows_taskbar_progress(context.settings_dir())) show_launch_progress(context);
  // A success although the add-in isn't up, so that the caller polls the verb named in statusVerb
  // instead of starting Fusion again.
  return Json::object({{"success", true},
                       {"stillLaunching", true},
                       {"addinConnected", false},
                       {"startKind", "cold"},
                       {"progress", progress},
                       {"timings", launch_timing_stats(context.settings_dir())},
                       {"statusVerb", "fusion_readiness"},
                       {"recoveryFilesRelocated", recovery.moved},
                       {"resolvedPath", start.launcher},
                       {"backgroundLaunch", true},
                       {"_hint", still_launching_hint(context, stats["count"].as_int() > 0, progress)}});
}

Json cold_start(HandlerContext& context, Start start) {
  // Must be worked out before start.at is replaced. For a call at 1100 that joins a launch begun
  // at 1000 it gives 1150; computed from the older time it would be 1050, already past.
  const double answer_by = start.at + 50;
  start.at = fusion_starting_since(context).value_or(start.at);  // an earlier call may have launched it
  // Done before the launch, so that Fusion doesn't find the files as it starts and ask about them.
  const RecoveryRelocation recovery = handle_relocate_recovery(context);
  (void)prefs_merge(context.settings_dir(),
                    Json::object({{"launchStartedAt", start.at}, {"lastRestartResult", nullptr}}));
  // False when warm_start left a starting Fusion alone; launching again would put a second one
  // beside it.
  if (!fusion_is_running(context)) {
    if (auto failure = launch(context)) {
      (void)prefs_set(context.settings_dir(), "launchStartedAt", nullptr);
      return *std::move(failure);
    }
  }
  // The remembered process ids may belong to the Fusion that was just ended, and the checks below
  // need those of the new one.
  context.forget_fusion_pids();
  close_safe_dialogs(context);
  // After a long warm path answer_by may be past, so at least 6 seconds are granted: begun at 1000
  // and now 1070, the deadline is 1076, not 1050. The caller's own limit still wins: with 18
  // seconds left, less the 15 kept for the answer, the wait ends at 1073.
  const double deadline = std::max(answer_by, now_secs() + 6);
  // A verb that finds Fusion closed has its own answer to give.
  const ReadyWait wait =
      wait_until_ready(context, std::min(deadline, now_secs() + seconds_left(context) - kAnswerSeconds));
  // Without this test a Fusion that crashed while starting would be reported as still launching,
  // and the caller would poll for something that isn't coming.
  if (!wait.ready && has_ended_for_good(context)) {
    (void)prefs_set(context.settings_dir(), "launchStartedAt", nullptr);
    return ended_while_starting();
  }
  return wait.ready ? cold_ready(context, start, recovery, wait.recovery_dismissed)
                    : still_launching(context, start, recovery);
}

}  // namespace

Json handle_start(HandlerContext& context) {
  const auto launcher = context.launcher();
  if (!launcher) return not_installed();
  // A second call waits here, and then finds the Fusion that the first one launched instead of
  // launching another.
  const std::lock_guard turn(context.program().lifecycle->starting);
  // Taken once the lock is held, so that waiting for another call neither uses up the 50 seconds
  // nor counts as launch time.
  const Start start{now_secs(), path_text(*launcher)};
  if (fusion_is_running(context))
    if (auto reply = warm_start(context, start)) {
      // Advice to wait is added for a busy add-in, and also for a success whose application state
      // doesn't answer, since the next command would hang on the same main thread.
      const bool busy = (*reply)["errorCode"] == Json("fusion_addin_busy");
      // Its server answers whatever holds up the main thread.
      if (busy || ((*reply)["success"].is_true() && !addin_app_state_quick(context))) advise_to_wait(context, *reply);
      return *std::move(reply);
    }
  // Reached with Fusion closed, still starting, or just ended by warm_start; cold_start tells them
  // apart by looking for the process again.
  return cold_start(context, start);
}
