/*
 * Closes Fusion's dialogs by pressing Cancel or requesting that the window close, then watches
 * whether it really goes and reports the results as JSON. dismiss_blocking_dialogs lists the
 * windows, keeps the wanted categories, marks recovery prompts that must stay, and sends native
 * file dialogs and the rest down separate paths whose results are merged. cancel_blocking_dialogs
 * closes the user's dialogs as well, in repeated passes, while expire_blocking_dialogs runs the
 * known rules first and then requests closing for what they don't cover. Except in
 * cancel_blocking_dialogs, ownership is asked again just before a window is closed, because the
 * user may have stepped in since the list was read.
 */
#include "core/desktop/dialog_closing.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/windows.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kFileDialog = "file_dialog";
constexpr const char* kUpload = "upload_in_progress";
constexpr const char* kUnknown = "unknown";
constexpr int kFileDialogPasses = 3;
constexpr int kCancelPasses = 3;

constexpr const char* kStillOpenHint =
    " {} was NOT seen to close (closed is false): fusion_check_dialogs shows what is still open.";
constexpr const char* kUploadHint =
    " One was a Hub-UPLOAD 'lose these changes?' prompt: it was declined (No), but the upload is STILL in flight - "
    "poll activeJobs (fusion_interactive) until it drains before any close/saveAs, or you WILL lose the 3D package.";
constexpr const char* kLeftOpenHint =
    " LEFT OPEN {} window(s), see leftOpen[].why: the user's own dialogs, and windows no rule knows that do not look "
    "like a dialog. WM_CLOSE on a main, document or EAGLE editor window closes documents and can exit Fusion. "
    "fusion_check_dialogs shows their text; decide from that.";
constexpr const char* kUsersDialog = "the user opened it, or is at it";

Json cannot_see(std::string_view why, std::string_view hint) {
  return failure("kelo_loopback_unavailable", fill("Cannot see Fusion's dialogs: {}", {why}), {}, {{"_hint", hint}});
}

// An absent argument gives an empty list, which is_wanted takes as every category. A value that is
// present but yields no names throws instead, so that a malformed filter can't turn into closing
// everything.
std::vector<std::string> wanted_categories(const Json& args) {
  const Json& wanted = args["categories"];
  std::vector<std::string> categories = names_arg(args, "categories", ",");
  // Without any, all dialogs are meant.
  if (categories.empty() && !wanted.is_null()) throw BadArgument("categories", wanted, "names of categories");
  return categories;
}

bool is_wanted(const std::vector<std::string>& categories, const std::string& category) {
  return categories.empty() || std::find(categories.begin(), categories.end(), category) != categories.end();
}

bool is_users_window(HandlerContext& context, const Json& window) {
  const auto hwnd = window_handle(window);
  return hwnd && is_users_dialog(context, *hwnd);
}

ClassifiedWindow file_dialog(const Json& window) {
  ClassifiedWindow dialog;
  dialog.hwnd = window_handle(window);
  dialog.title = window["title"].as_text();
  dialog.category = kFileDialog;
  return dialog;
}

// close_dialog runs without users_too here, so it refuses if the dialog has become the user's
// since the list was filtered. Attempts that fail go to the ledger too, with closed false.
Json close_file_dialog(HandlerContext& context, const Json& window, std::int64_t hwnd) {
  const ClosingOutcome outcome = close_dialog(context, hwnd);
  ledger_append(context.settings_dir(), "dialog_dismissed",
                Json::object({{"title", window["title"]},
                              {"category", kFileDialog},
                              {"hwnd", hwnd},
                              {"closed", outcome.closed},
                              {"how", outcome.how}}));
  return Json::object({{"title", window["title"]},
                       {"category", kFileDialog},
                       {"answeredWith", fill("Cancel ({})", {outcome.how})},
                       {"closed", outcome.closed},
                       {"hwnd", hwnd}});
}

/// One Open dialog may hide another, so the list is read again after each pass.
Json::Array close_file_dialogs(HandlerContext& context) {
  Json::Array closed;
  for (int pass = 0; pass < kFileDialogPasses; ++pass) {
    std::vector<Json> dialogs = list_win32_dialogs(list_fusion_windows(context).windows);
    // The user's dialogs are dropped before the emptiness test, so one that he keeps open doesn't
    // cost further passes.
    std::erase_if(dialogs, [&](const Json& window) { return is_users_window(context, window); });
    if (dialogs.empty()) break;
    if (pass > 0) sleep_secs(0.5);
    for (const Json& window : dialogs)
      if (const auto hwnd = window_handle(window)) closed.push_back(close_file_dialog(context, window, *hwnd));
    sleep_secs(1.5);
  }
  return closed;
}

Json answer_dialog(HandlerContext& context, const ClassifiedWindow& dialog) {
  // That the request was delivered doesn't show that the dialog took it.
  const bool closed = dialog.hwnd && request_close(context, *dialog.hwnd) && wait_window_gone(context, *dialog.hwnd);
  log_line(fill("dismiss_blocking_dialogs: {} {} category={} closed={}",
                {json_text(dialog.hwnd), dialog.title, dialog.category, closed ? "true" : "false"}));
  ledger_append(context.settings_dir(), "dialog_dismissed",
                Json::object({{"title", dialog.title},
                              {"category", dialog.category},
                              {"hwnd", dialog.hwnd},
                              {"closed", closed},
                              {"how", "WM_CLOSE"}}));
  return Json::object(
      {{"title", dialog.title},
       {"category", dialog.category},
       {"answeredWith", dialog.category == kUpload ? "No - declined close, Hub upload left to drain (NEVER Yes)"
                                                   : "No/Cancel (WM_CLOSE, background)"},
       {"closed", closed},
       {"resolution", dialog.resolution}});
}

Json leave_open(HandlerContext& context, const ClassifiedWindow& dialog, const std::string& why) {
  log_line(fill("dismiss_blocking_dialogs: LEFT OPEN {} {}: {}", {json_text(dialog.hwnd), dialog.title, why}));
  ledger_append(
      context.settings_dir(), "dialog_left_open",
      Json::object({{"title", dialog.title}, {"category", dialog.category}, {"hwnd", dialog.hwnd}, {"why", why}}));
  return Json::object({{"title", dialog.title}, {"hwnd", dialog.hwnd}, {"why", why}});
}

/// A prompt that offers unsaved work stays until that work is in a safe place.
void keep_recovery_prompts(HandlerContext& context, std::vector<ClassifiedWindow>& dialogs) {
  // Marking them not closable is enough: answer_dialogs turns them into leftOpen entries with this
  // reason. They stay in the list, so the caller learns about them instead of being told that
  // nothing is open.
  const std::vector<std::int64_t> kept = recovery_prompts_to_keep(context);
  for (ClassifiedWindow& dialog : dialogs) {
    if (!dialog.hwnd || std::ranges::count(kept, *dialog.hwnd) == 0) continue;
    dialog.closable = false;
    dialog.not_closable_why = "it offers unsaved work whose files couldn't be moved to a safe place";
  }
}

Json answer_dialogs(HandlerContext& context, const std::vector<ClassifiedWindow>& dialogs,
                    const Json::Array& file_dialogs) {
  Json::Array dismissed, left_open;
  bool uploading = false;
  for (const ClassifiedWindow& dialog : dialogs) {
    const bool is_users = dialog.hwnd && is_users_dialog(context, *dialog.hwnd);
    if (is_users || dialog.closable == false) {
      left_open.push_back(leave_open(context, dialog, is_users ? kUsersDialog : dialog.not_closable_why));
      continue;
    }
    uploading |= dialog.category == kUpload;
    dismissed.push_back(answer_dialog(context, dialog));
  }
  std::string hint =
      fill("Answered {} blocking dialog(s) in the background (No/Cancel - never Yes, never focus-stolen).",
           {std::to_string(dismissed.size())});
  // Counts entries whose closed is exactly false. With three answered and one still on screen,
  // still_open is 1 and the hint names one window.
  const auto still_open = std::ranges::count(dismissed, Json(false), [](const Json& entry) { return entry["closed"]; });
  if (still_open > 0) hint += fill(kStillOpenHint, {std::to_string(still_open)});
  if (uploading) hint += kUploadHint;
  if (!left_open.empty()) hint += fill(kLeftOpenHint, {std::to_string(left_open.size())});
  // The file dialogs join only after the hint's numbers are taken: with two answered dialogs and
  // one file dialog, count is 3 while the hint speaks of 2.
  dismissed.insert(dismissed.end(), file_dialogs.begin(), file_dialogs.end());
  return Json::object({{"success", true},
                       {"count", dismissed.size()},
                       {"dismissed", dismissed},
                       {"leftOpen", left_open},
                       {"uploadStillActive", uploading},
                       {"_hint", hint}});
}

Json only_file_dialogs(const Json::Array& dialogs) {
  const bool all_closed =
      std::all_of(dialogs.begin(), dialogs.end(), [](const Json& dialog) { return dialog["closed"].is_true(); });
  return Json::object(
      {{"success", all_closed},
       {"count", dialogs.size()},
       {"dismissed", dialogs},
       {"_hint", all_closed ? "Closed the leftover native Open/Save dialog(s) with Cancel; nothing was opened or saved."
                            : "A native Open/Save dialog did not close with Cancel or WM_CLOSE: it is still on screen "
                              "(dismissed[].hwnd)."}});
}

/// Closes a dialog that no rule knows, or tells why not.
Json expire(HandlerContext& context, const Json& dialog) {
  if (is_users_dialog(context, dialog["hwnd"].as_int()))
    return Json::object({{"step", "left open (the user's)"}, {"hwnd", dialog["hwnd"]}, {"title", dialog["title"]}});
  // Not classified means not known to be a dialog: it may be a document's window.
  if (dialog["category"] == Json(kUnknown) && !dialog["closable"].is_true())
    return Json::object({{"step", "left open (not a dialog)"},
                         {"hwnd", dialog["hwnd"]},
                         {"title", dialog["title"]},
                         {"why", dialog["notClosableWhy"]}});
  const std::int64_t hwnd = dialog["hwnd"].as_int();
  // The ok member is the result of the request alone. Whether the window went shows in
  // expiry.left, which is read afresh after all requests.
  return Json::object({{"step", "WM_CLOSE (Cancel/X semantics)"},
                       {"hwnd", hwnd},
                       {"title", dialog["title"]},
                       {"ok", request_close(context, hwnd, 10)}});
}

}  // namespace

bool wait_window_gone(HandlerContext& context, std::int64_t hwnd) {
  // Sleeps before each look, as a window needs a moment to go; one that is gone at the third look
  // returns after about 1.5 seconds. A foreign or unknown state doesn't count as gone and the
  // waiting goes on, so an agent that stops listing windows can't pass for success.
  for (int look = 0; look < 8; ++look) {
    sleep_secs(0.5);
    if (window_state(context, hwnd) == WindowState::gone) return true;
  }
  return false;
}

ClosingOutcome close_dialog(HandlerContext& context, std::int64_t hwnd, bool users_too) {
  // The state comes before all else, so that a stale handle isn't clicked: a handle that now
  // belongs elsewhere or can't be checked is refused, and one already gone counts as success.
  switch (window_state(context, hwnd)) {
    case WindowState::gone: return {true, "already gone"};
    case WindowState::foreign: return {false, "not a window of Fusion"};
    case WindowState::unknown: return {false, "the desktop agent does not list windows"};
    case WindowState::open: break;
  }
  if (!users_too && is_users_dialog(context, hwnd)) return {false, kUsersDialog};
  // A dialog without a Cancel button simply stays.
  const Json cancel = Json::object({{"hwnd", hwnd}, {"name", "Cancel"}, {"role", "Button"}});
  // The click's result is ignored, since only the window's disappearance counts as proof. If it
  // stays, the close request follows with a wait of its own, so a stubborn dialog costs two full
  // waits, about 8 seconds, besides the calls themselves.
  kelo_post("desktop_ui_click", cancel, context.caller(), 15);
  if (wait_window_gone(context, hwnd)) return {true, "Cancel button"};
  request_close(context, hwnd);
  if (wait_window_gone(context, hwnd)) return {true, "WM_CLOSE"};
  return {false, "still open after Cancel and WM_CLOSE"};
}

Json dismiss_blocking_dialogs(const Json& args, HandlerContext& context) {
  if (!kelo_client_from_env())
    return cannot_see("the kelo loopback API is not available to this bridge.",
                      "The exe was not spawned by kelo (ZURN_DIRECT_API_URL unset). Let kelo spawn it.");
  const WindowList windows = list_fusion_windows(context);
  // Without this an unreadable desktop would look like one with no dialogs and be reported as
  // success.
  if (windows.error) return cannot_see(*windows.error, "Nothing was closed. Retry when the desktop agent answers.");

  const std::vector<std::string> categories = wanted_categories(args);
  std::vector<ClassifiedWindow> dialogs = list_dialogs(context, windows.windows);
  std::erase_if(dialogs, [&](const ClassifiedWindow& dialog) { return !is_wanted(categories, dialog.category); });
  if (!dialogs.empty()) keep_recovery_prompts(context, dialogs);
  Json::Array file_dialogs;
  if (is_wanted(categories, kFileDialog)) {
    // The user's file dialogs are only collected for the leftOpen report; close_file_dialogs lists
    // the windows itself and passes over them.
    for (const Json& window : list_win32_dialogs(windows.windows))
      if (is_users_window(context, window)) dialogs.push_back(file_dialog(window));
    file_dialogs = close_file_dialogs(context);
  }

  if (!dialogs.empty()) return answer_dialogs(context, dialogs, file_dialogs);
  if (!file_dialogs.empty()) return only_file_dialogs(file_dialogs);
  return Json::object({{"success", true},
                       {"dismissed", Json::array()},
                       {"count", 0},
                       {"_hint", categories.empty() ? "No blocking Fusion dialog is open."
                                                    : "No blocking dialog in the requested categories."}});
}

void cancel_blocking_dialogs(HandlerContext& context) {
  for (int pass = 0; pass < kCancelPasses; ++pass) {  // one may stand before another
    // Read again in each pass, because closing one dialog may bring a recovery prompt to light.
    const std::vector<std::int64_t> kept = recovery_prompts_to_keep(context);
    bool any_closed = false;
    // The |= calls close_dialog for each dialog that isn't kept, even after one has closed; a
    // short-circuiting || would skip the rest of the pass. A dialog that went by itself counts as
    // closed, too. A pass that closes nothing ends the loop, as nothing new has been uncovered.
    for (const Json& dialog : certain_dialogs(context))
      if (const auto hwnd = window_handle(dialog); hwnd && std::ranges::count(kept, *hwnd) == 0)
        any_closed |= close_dialog(context, *hwnd, true).closed;
    if (!any_closed) return;
  }
}

DialogExpiry expire_blocking_dialogs(HandlerContext& context, const std::vector<Json>& dialogs) {
  DialogExpiry expiry;
  if (!kelo_client_from_env()) return {{}, dialogs};
  const std::vector<std::int64_t> kept = recovery_prompts_to_keep(context);
  const auto is_unknown = [](const Json& dialog) { return dialog["category"] == Json(kUnknown); };
  // One dialog with a known category is enough to run the rules, which then go over the dialogs
  // open at that moment, not only the ones passed in. With one save_changes and one unknown
  // dialog, the rules run first and the loop below acts on the unknown one only.
  if (!std::all_of(dialogs.begin(), dialogs.end(), is_unknown))
    expiry.tried.push_back(
        Json::object({{"step", "fusion_dismiss_blocking_dialogs (known rules)"},
                      {"dismissed", dismiss_blocking_dialogs(Json::object(), context)["dismissed"]}}));
  // Known categories other than file dialogs are skipped, as they were left to the rules above.
  // Prompts kept for recovery are passed over without an entry in tried.
  for (const Json& dialog : dialogs)
    if (window_handle(dialog) && std::ranges::count(kept, *window_handle(dialog)) == 0 &&
        (is_unknown(dialog) || dialog["category"] == Json(kFileDialog)))
      expiry.tried.push_back(expire(context, dialog));
  // The requests above aren't waited for one by one; this single pause gives the windows time to
  // go before the list is read again.
  sleep_secs(0.8);
  expiry.left = detect_blocking_dialogs(context);
  return expiry;
}
