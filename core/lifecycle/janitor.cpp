/*
 * Runs an endless loop in which each sweep gets a fresh context, while one JanitorState carries
 * over what earlier sweeps learned. A sweep first finds out whether Fusion runs and whether the
 * user works in it; the steps that close or decline something wait for that answer or for a fresh
 * look at whether Fusion is in use. The documents in which the user was seen are noted before any
 * are closed, since closing spares them. Closed documents and declined prompts go into the ledger,
 * and an error ends only the sweep in which it arises.
 */
#include "core/lifecycle/janitor.h"

#include <algorithm>
#include <exception>

#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/driving.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/updates.h"
#include "core/lifecycle/window_size.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// In seconds, like the next two: a sweep every 20, a try at an update at most every 300, and a
// badge kept until 300 have passed since the last driving.
constexpr double kSweepEvery = 20;
constexpr double kUpdateEvery = 300;
constexpr double kBadgeStaysFor = 300;
constexpr int kDocumentSeconds = 60;

void size_main_window(HandlerContext& context, const FusionWindows& fusion) {
  // A minimised window has only the size of its icon.
  const bool has_size = fusion.main && !main_window(fusion)["minimized"].is_true();
  if (!has_size || !window_sizing_is_on(context.settings_dir())) return;
  const Json outcome = size_window_on_sweep(context, fusion);
  // Only a change is logged; a line for each sweep would fill the log every 20 seconds.
  if (outcome["sized"].is_true()) log_line("window sized on sweep: " + text_member(outcome, "why"));
}

// Brings the badge in line with the last driving. Nothing is done when no driving is on record or
// the setting is off, and a badge is put on only when there is a main window to carry it.
void tend_driving_badge(HandlerContext& context, const FusionWindows& fusion) {
  const std::optional<double> driven_at = last_driving_at(context);
  if (!driven_at || !driving_badge_is_on(context.settings_dir())) return;
  // Driven 290 seconds ago keeps the badge, 310 seconds ago sheds it.
  const bool is_driven = now_secs() - *driven_at <= kBadgeStaysFor;
  const bool shown = driving_badge_shown(context);
  if (shown && !is_driven && taskbar_badge_off(context))
    log_line(fill("driving badge shed after {}s idle", {std::to_string(static_cast<int>(kBadgeStaysFor))}));
  if (!shown && is_driven && fusion.main) taskbar_badge_on(context, *fusion.main);
}

/// A document in which the user was seen stays open: it may have been opened for him.
void note_work_of_user(const FusionWindows& fusion, JanitorState& state) {
  // The title names the document in front, so only that one is marked. The key has to be made as
  // in close_own_documents, or the lookup there would miss it.
  if (fusion.main_title) state.used_by_user.insert(document_title_key(document_in_title(*fusion.main_title)));
}

// Without this, a name once marked would protect any later document with the same key, and the set
// would grow for as long as the program runs.
void forget_closed_documents(const Json::Array& open, JanitorState& state) {
  std::set<std::string> still_open;
  for (const Json& document : open) still_open.insert(document_title_key(document_title(document)));
  std::erase_if(state.used_by_user, [&](const std::string& name) { return !still_open.contains(name); });
}

void close_own_documents(HandlerContext& context, JanitorState& state) {
  const std::optional<Json::Array> open = list_open_documents(context.addin_call());
  // No list is not an empty list: without an answer nothing may be forgotten or closed.
  if (!open) return;
  bridge_docs_follow(context.settings_dir(), *open);
  forget_closed_documents(*open, state);
  for (const Json& document : *open) {
    const std::string& name = document["name"].as_text();
    // What a verb was asked to make, or to open, is its caller's. Scratch counts as changed from its first moment; what
    // is unchanged was saved since.
    const bool is_used = state.used_by_user.contains(document_title_key(document_title(document)));
    // So a document stays open if the bridge didn't make it, if it has no changes, or if it was in
    // front while the user was here.
    if (!is_bridge_made(document) || !has_changes(document) || is_used) continue;
    // A document that isn't reported closed goes unrecorded and is looked at again by a later
    // sweep, while the loop goes on with the others.
    if (!close_documents_when_idle(context, document, kDocumentSeconds, context.addin_call())["closed"].is_true())
      continue;
    log_line(fill("janitor: closed dirty bridge doc {} (verified gone)", {py_str_literal(name)}));
    ledger_append(context.settings_dir(), "idle_doc_close", Json::object({{"doc", name}}));
  }
}

/// Once after the user has gone, Fusion tells what he has left open: should it hang overnight, it may only be ended by
/// itself if that is known to be saved.
void look_once_user_is_gone(HandlerContext& context, JanitorState& state) {
  const double input_at = last_input_at(context);
  // The extra second keeps small differences in the time of the same input from counting as new
  // input: after 1000.0 was noted, 1000.6 is still the same absence, 1001.0 a new one.
  const bool is_seen = input_at < state.looked_after_input_at + 1;
  // Neither recent input nor a running command marks the absence as seen, so a later sweep tries
  // again.
  if (is_seen || now_secs() - input_at < kSweepEvery || addin_busy_command(context)) return;
  // Noted before the question is put, so that a Fusion that doesn't answer is asked once for each
  // absence and not on every sweep.
  state.looked_after_input_at = input_at;
  if (!documents_are_known(context)) (void)list_open_documents(context.addin_call());
}

/// "Yes" would make an empty artifact in the user's library.
void decline_create_prompts(HandlerContext& context) {
  for (const ClassifiedWindow& dialog : list_dialogs(context)) {
    if (dialog.category != "create_confirm" || !dialog.hwnd || is_users_dialog(context, *dialog.hwnd)) continue;
    click_control(context, *dialog.hwnd, "No", 12);
    const Json matched_on = dialog.to_json()["matchedOn"];
    log_line(fill("janitor: declined a stray Create-new prompt ({})",
                  {matched_on.is_text() ? matched_on.as_text() : "title"}));
    ledger_append(context.settings_dir(), "create_confirm_declined", Json::object({{"matchedOn", matched_on}}));
  }
}

/// Whether a crash is reported is the user's decision, so the report is only closed.
void close_crash_reporter(HandlerContext& context) {
  const std::vector<Json> windows = list_fusion_windows(context, WindowSearch::desktop).windows;
  const auto found = std::find_if(windows.begin(), windows.end(), [](const Json& window) {
    return window_is_visible(window) && contains(window["title"].as_text(), "Fusion Error Report");
  });
  if (found == windows.end() || !window_handle(*found)) return;
  const std::int64_t hwnd = *window_handle(*found);
  // Whoever is at the report may be filling it in; a later sweep finds it again.
  if (user_is_at(context, hwnd)) return;
  const auto note = [&](const char* action, const char* key, const Json& value) {
    ledger_append(context.settings_dir(), action, Json::object({{"hwnd", hwnd}, {key, value}}));
  };
  // Written before the close is requested, so that the report leaves a trace even when the outcome
  // stays unknown.
  note("crash_reporter_seen", "pid", (*found)["pid"]);
  request_close(context, hwnd);
  // A requested close isn't done at once; the window gets time to go before its state is read.
  sleep_secs(2);
  switch (window_state(context, hwnd)) {
    case WindowState::gone: note("crash_reporter_dismissed", "closed", true); break;
    case WindowState::unknown: return;  // the next sweep looks again
    // Any state but gone or unknown means that the window has withstood the request.
    default: note("crash_reporter_wedged", "closed", false);
  }
  log_line("janitor: Fusion crash reporter handled (ledgered; never Send Report on the user's behalf)");
}

void take_update(HandlerContext& context, JanitorState& state) {
  if (!auto_update_is_on(context.settings_dir())) return;
  if (now_secs() - state.last_auto_update_at <= kUpdateEvery) return;
  // Set before the look at whether Fusion is in use, so a try that finds it in use also counts,
  // and the next one comes after the full 300 seconds.
  state.last_auto_update_at = now_secs();
  if (why_fusion_is_in_use(context)) return;
  handle_apply_fusion_update(context);
  handle_dismiss_recovery(context, 0);
}

}  // namespace

void janitor_sweep(HandlerContext& context, JanitorState& state) {
  const bool runs = fusion_is_running(context);
  // 40 seconds, which spans two sweeps: input 30 seconds ago, before the previous sweep, still
  // counts as the user being here.
  const bool user_is_here = context.host().user_works_in_fusion(2 * kSweepEvery);
  note_dialogs(context, list_fusion_windows(context));
  if (runs) {
    const FusionWindows fusion = fusion_windows(context);
    size_main_window(context, fusion);
    tend_driving_badge(context, fusion);
    if (user_is_here) note_work_of_user(fusion, state);
    // Whoever works here may be reading the prompt.
    if (!user_is_here) save_prompt_sentinel(context);
    look_once_user_is_gone(context, state);
    // Looked at anew here and again below, because the steps in between take time, in which
    // somebody may have begun to use Fusion.
    if (!why_fusion_is_in_use(context)) close_own_documents(context, state);
  } else {
    // Without a running Fusion no document is open, so the record follows an empty list.
    bridge_docs_follow(context.settings_dir(), {});
  }
  if (!user_is_here) decline_create_prompts(context);
  // Not tied to a running Fusion, as the report can stand after the crashed process has gone.
  if (!why_fusion_is_in_use(context)) close_crash_reporter(context);
  if (runs && !user_is_here) take_update(context, state);
}

void janitor_loop(const std::shared_ptr<Program>& program) {
  // Outlives the sweeps. Made inside the loop, it would forget which documents the user was seen
  // in, and they could be closed.
  JanitorState state;
  while (true) {
    sleep_secs(kSweepEvery);
    HandlerContext context(program);
    // Past the gates and the etiquette: nobody drives Fusion here, and nothing may be started for it.
    context.send_addin_commands_with(ungated_addin(context, 30));
    try {
      janitor_sweep(context, state);
    } catch (const std::exception& error) {
      log_line(fill("janitor: sweep given up: {}", {error.what()}));
    }
  }
}
