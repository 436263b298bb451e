/*
 * Asks Fusion to close and reports how far that got. stop_fusion looks at open dialogs, documents
 * with work and running uploads before it closes a document, then lets close_documents_cleanly go
 * first and sends a close request to one main window after another. Two loops share that last
 * step: close_window cancels questions about other people's work, let_user_close_window waits for
 * the user to answer them. Both write into one Closing, from which the final reply is chosen.
 * Callers get a StopOutcome, the reply for the client, and whether ending Fusion would lose
 * anything.
 */
#include "core/lifecycle/stop.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/save_prompt_text.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/clean_close.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/state.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"

namespace {

// Goes out only when only_own_documents_changed has said yes, because it advises a forced end
// without asking anybody.
constexpr const char* kOwnDocumentsHint =
    "The unsaved document(s) blocking the close are BRIDGE-created throwaways (sample/test docs) - fusion_kill is SAFE "
    "here, nothing of the user's is at risk. Kill, then retry.";
constexpr const char* kStuckHint =
    "A window would not close gracefully (a modal dialog often blocks WM_CLOSE). Use fusion_kill to force-kill, then "
    "retry.";
// For a stuck window while nobody knows what the documents hold. It leaves out fusion_kill for
// that reason, and stuck() adds advice to wait.
constexpr const char* kStuckWithUnknownHint =
    "A window did not close: Fusion is working, or a dialog holds it up (fusion_check_dialogs lists it). Nothing was "
    "lost.";
// Serves both the refusal before anything closes and the one after a save prompt was cancelled
// halfway.
constexpr const char* kUnsavedHint =
    "Those changes are someone's work. Ask whoever owns them, or save them (fusion_save_document) and stop again. "
    "fusion_kill force-closes Fusion, and leaves only copies of them.";
constexpr const char* kUploadingError =
    "Fusion was not stopped: it still uploads to the hub, and closing it now would lose that.";
constexpr const char* kUploadingHint =
    "Poll fusion_interactive until activeJobs is false, then stop again. fusion_kill loses what is on its way.";

// refuse_as_a_whole fills in the quoted document name, and appends kIsOlder only when the add-in
// gives a whole number as newerVersion. With 7 there, the text goes on with "and version 7 in the
// cloud is newer".
constexpr const char* kHoldsWork = "{} has unsaved changes";
constexpr const char* kIsOlder =
    ", and version {} in the cloud is newer: saving it would cover that. To give the changes up, close it by its "
    "documentId with save false";
constexpr const char* kNothingClosedError =
    "Fusion was not stopped, and nothing was closed: it has unsaved changes in {}.";

// nothing_to_close picks this one when there is certainly no window, or when no_work is set.
// Otherwise the next one is used, which doesn't suggest killing.
constexpr const char* kNoWindowHint = "A graceful stop cannot reach them - use fusion_kill to force-kill.";
constexpr const char* kNoWindowWithUnknownHint = "They can't be asked to close, and may have documents open.";

constexpr const char* kTwoFusionsError =
    "Fusion was not restarted, because two of it are running ({}), and the other one would end too.";
constexpr const char* kTwoFusionsHint =
    "Nothing was closed. Ask the user to close one of them, then retry: the one that stays is restarted.";

// Default for closeTimeoutSec. It counts for each window anew, so three windows that stay open can
// take about 360 seconds.
constexpr double kWindowSeconds = 120;
/// For his answers to what Fusion asks. He may have to look for a folder first.
constexpr double kUserSeconds = 1800;
// Limit for one question to the add-in. list_documents may ask twice, and so take about 40
// seconds.
constexpr double kCompareSeconds = 20;
/// For so long after a comparison, or after a prompt that held everybody up, nobody has done work worth the name.
constexpr double kComparisonHoldsFor = 30;

// A window as it was when the list was read. hwnd is what is_gone looks for later, and pid tells
// two running Fusions apart.
struct MainWindow {
  std::int64_t hwnd;
  std::string title;
  std::int64_t pid;
};

// An empty list without an error means that the windows were read and none qualified. With an
// error it means nothing at all, so callers look at `error` before they conclude anything.
struct MainWindows {
  std::vector<MainWindow> windows;
  std::optional<std::string> error;  // there is no list
};

// `window` is the title of the main window being closed, `prompt` the text Fusion showed. The two
// can name different documents, since Fusion asks about one after another.
struct UnsavedWork {
  std::string window;
  std::string prompt;
};

// Filled by the loop over the windows. One whose prompt or upload question was cancelled also
// lands in `failed`, so stop_fusion must look at `unsaved` and `uploading` first; otherwise it
// would report a stuck window instead of the real reason.
struct Closing {
  std::vector<std::string> closed;
  std::vector<MainWindow> failed;
  std::vector<UnsavedWork> unsaved;
  bool uploading = false;
};

// Keeps only windows with a handle that are visible and have a title of Fusion's. Helper windows
// and dialogs that miss one of these are never asked to close from here.
MainWindows fusion_main_windows(HandlerContext& context) {
  const WindowList list = list_fusion_windows(context);
  MainWindows main{{}, list.error};
  for (const Json& window : list.windows)
    if (const auto hwnd = window_handle(window); hwnd && window_is_visible(window) && fusion_window_titled(window))
      main.windows.push_back({*hwnd, window["title"].as_text(), window["pid"].as_int()});
  return main;
}

/// A list that can't be read doesn't show that the window has gone. Neither does an agent that sees no window at all,
/// of any program, as long as Fusion runs.
bool is_gone(HandlerContext& context, std::int64_t hwnd) {
  const MainWindows now = fusion_main_windows(context);
  if (now.error || std::ranges::count(now.windows, hwnd, &MainWindow::hwnd) > 0) return false;
  // The window is missing from a list that could be read. If Fusion has ended, that is enough. If
  // it still runs, the desktop must show at least one window of some program: with 12 there the
  // window has gone, with none the caller keeps waiting.
  return !fusion_still_running(context) || !list_desktop_windows(context).windows.empty();
}

/// The add-in's `data` with its documents as they are at this moment; null when it doesn't tell.
Json compare_documents(HandlerContext& context) {
  return addin_post(context, "document_info", Json::object({{"compare", true}}), kCompareSeconds)["data"];
}

/// Once Fusion asks about a document, the add-in can't look at it any more.
struct Discardable {
  std::vector<std::string> names;
  // Members are initialised in order, so this clock starts once the comparison that yields `names`
  // has come back, not when it was sent.
  double known_at = now_secs();
};

/// Answers a save prompt for the program's own scratch and cancels any other;
/// the text of a cancelled one. Fusion asks about one document after another as it
/// ends, so only the prompt itself tells which one it means, not the window's title.
std::optional<std::string> answer_save_prompt(HandlerContext& context, Discardable& scratch) {
  // The user may have worked in a scratch document since the comparison, so old names stop
  // counting. Names known at second 100 still serve a prompt at 129, but are dropped at 131.
  if (now_secs() - scratch.known_at > kComparisonHoldsFor) scratch.names.clear();
  const std::optional<SavePrompt> prompt = save_prompt_find(context);
  if (!prompt) return std::nullopt;
  if (discard_own_scratch(context, *prompt, scratch.names)) {
    // While the prompt was up nobody could work in the documents, so the remaining names count as
    // fresh again. Without this, a long row of prompts would outlast them. Returning nothing lets
    // the caller wait for the next prompt.
    scratch.known_at = now_secs();
    return std::nullopt;
  }
  // Closing the prompt stands for Cancel: Fusion neither saves nor discards, and stays open.
  request_close(context, prompt->hwnd, 10);
  ledger_append(context.settings_dir(), "stop_cancelled_for_unsaved_work", Json::object({{"prompt", prompt->text}}));
  return prompt->text;
}

/// Whether Fusion asked if it may lose what it still uploads.
bool decline_loss_of_upload(HandlerContext& context) {
  // Only the first such question with a handle is closed. When that request fails the result is
  // false, and close_window tries again at its next check.
  for (const ClassifiedWindow& dialog : list_dialogs(context))
    if (dialog.category == "upload_in_progress" && dialog.hwnd) return request_close(context, *dialog.hwnd, 10);
  return false;
}

// Sends one close request, then looks about every 0.3 seconds whether the window has gone and
// about once a second whether Fusion asks something. Own scratch is discarded on the way and the
// wait goes on; any other save prompt, or a question about an upload, ends it.
void close_window(HandlerContext& context, const MainWindow& window, double timeout, Closing& result) {
  // Must come before the close request: as soon as Fusion shows a prompt, the add-in can no longer
  // compare its documents.
  Discardable scratch{discardable_names(compare_documents(context)["openDocuments"].items())};
  request_close(context, window.hwnd);
  const double deadline = now_secs() + timeout;
  double next_prompt_check = now_secs() + 1;
  while (now_secs() < deadline) {
    sleep_secs(0.3);
    if (is_gone(context, window.hwnd)) {
      result.closed.push_back(window.title);
      return;
    }
    // Looking for prompts is kept rarer than looking for the window.
    if (now_secs() < next_prompt_check) continue;
    next_prompt_check = now_secs() + 1;
    if (const auto prompt = answer_save_prompt(context, scratch)) {
      result.unsaved.push_back({window.title, *prompt});
      break;
    }
    if (decline_loss_of_upload(context)) {
      result.uploading = true;
      break;
    }
  }
  // Reached when the time is up, but also after both breaks above.
  result.failed.push_back(window);
}

/// Whether Fusion asks something, which is his to answer then. `left` are the questions that he has had already: he may
/// have gone since.
bool leave_questions_to_user(HandlerContext& context, std::set<std::int64_t>& left) {
  const std::vector<Json> dialogs = detect_blocking_dialogs(context);
  // insert() tells whether the handle is new, so each question is handed to the user once, however
  // often this runs.
  for (const Json& dialog : dialogs)
    if (const std::int64_t hwnd = dialog["hwnd"].as_int(); left.insert(hwnd).second) leave_to_user(context, hwnd);
  // True for questions handed over earlier too. That keeps the caller's deadline moving for as
  // long as one is open.
  return !dialogs.empty();
}

// Like close_window, but nothing is answered or cancelled here. It can take far longer than
// `timeout`, up to kUserSeconds.
void let_user_close_window(HandlerContext& context, const MainWindow& window, double timeout, Closing& result) {
  const WorkInFusion work(context);  // so that no other verb answers a question as it comes up
  request_close(context, window.hwnd);
  const double last_deadline = now_secs() + kUserSeconds;
  std::set<std::int64_t> left;
  for (double deadline = now_secs() + timeout; now_secs() < std::min(deadline, last_deadline); sleep_secs(1)) {
    if (is_gone(context, window.hwnd)) {
      result.closed.push_back(window.title);
      return;
    }
    // Each round with an open question starts the timeout afresh. With 120 seconds and a question
    // open from second 10 to 300, the wait ends at about 420. last_deadline never moves, so a
    // question left open forever ends it after 1800.
    if (leave_questions_to_user(context, left)) deadline = now_secs() + timeout;
  }
  result.failed.push_back(window);
}

/// Titles name only the active document, so the add-in must say that no other has changes.
bool only_own_documents_changed(HandlerContext& context, const std::vector<MainWindow>& windows) {
  // Asked anew, because the documents may have changed since the stop began.
  const Json compared = compare_documents(context), status = addin_status_get(context, 2).value_or(Json());
  const Json::Array& documents = compared["openDocuments"].items();
  // A window counts as the program's own only if it belongs to the Fusion that the add-in runs in,
  // and its title matches a scratch document. The add-in knows nothing about the documents of a
  // second Fusion.
  const auto shows_own = [&, scratch = discardable_names(documents)](const MainWindow& window) {
    return is_addins_fusion(context, window.pid, status) &&
           discardable_in_prompt(scratch, "", window.title).has_value();
  };
  // invisibleChanges has to be a literal false. When the add-in is silent the document list is
  // empty and none_of would hold, but the missing value still makes the answer no.
  return std::ranges::all_of(windows, shows_own) && std::ranges::none_of(documents, holds_work) &&
         compared["invisibleChanges"].is_false();
}

/// An agent that sees no window at all, of any program, doesn't show that Fusion has none.
bool has_no_window_for_certain(HandlerContext& context) {
  // Two lists have to agree. The desktop must show something, though no main window of Fusion's,
  // and Fusion's own list must be readable without a visible or titled window. A hidden window
  // with a title is enough to say no.
  const WindowList desktop = list_desktop_windows(context), own = list_fusion_windows(context);
  return !desktop.windows.empty() && !fusion_windows_in(desktop.windows).main && !own.error &&
         std::ranges::none_of(
             own.windows, [](const Json& window) { return window_is_visible(window) || fusion_window_titled(window); });
}

/// `no_work`: the add-in has told that no document holds any.
Stop nothing_to_close(HandlerContext& context, const MainWindows& main, bool no_work) {
  // Comes before the error: with no process left, Fusion is stopped whether or not windows can be
  // listed, and that counts as success.
  if (!fusion_still_running(context))
    return {StopOutcome::not_running, Json::object({{"success", true}, {"output", "Fusion 360 is not running."}})};
  if (main.error)
    return {StopOutcome::unseen,
            failure("kelo_loopback_unavailable",
                    "Fusion was not asked to close, because its windows can't be seen: " + *main.error,
                    "Nothing was closed. Retry when the desktop agent answers.")};
  const bool nothing_open = has_no_window_for_certain(context);
  Json reply = plain_failure("No Fusion windows found, but Fusion processes are still running.",
                             {{"_hint", nothing_open || no_work ? kNoWindowHint : kNoWindowWithUnknownHint}});
  if (!nothing_open && !no_work) advise_to_wait(context, reply);
  // Only the certainty about windows is passed on as nothing_at_risk. no_work changes the hint,
  // but not this.
  return {StopOutcome::no_window, std::move(reply), nothing_open};
}

/// Null when the add-in doesn't tell.
Json list_documents(HandlerContext& context) {
  // Returns an array if either question is answered. The second one leaves out the comparison, so
  // it is quicker but finds less.
  const Json compared = compare_documents(context)["openDocuments"];
  if (compared.is_array()) return compared;
  // Comparing large boards takes long; what has been found so far will do for a refusal.
  return addin_post(context, "document_info", Json::object(), kCompareSeconds)["data"]["openDocuments"];
}

/// Before anything closes: what holds work. Fusion would ask about it only in the middle.
std::optional<Stop> refuse_as_a_whole(HandlerContext& context, const Json& documents) {
  // Goes through all documents before refusing, so that the caller learns of every one at once
  // instead of one per attempt.
  Json unsaved = Json::array();
  std::vector<std::string> names;
  std::string hint = kUnsavedHint;
  for (const Json& document : documents.items()) {
    if (!holds_work(document)) continue;
    names.push_back(py_str_literal(document["name"].as_text()));
    const Json& newer = document["newerVersion"];
    const std::string holds = fill(kHoldsWork, {names.back()});
    const std::string prompt = newer.is_integer() ? holds + fill(kIsOlder, {json_text(newer)}) : holds;
    unsaved.push_back(
        Json::object({{"documentId", document["documentId"]}, {"window", document["name"]}, {"prompt", prompt}}));
    // The warning about a newer version moves to the front of the hint, because following "save
    // them" alone would cover that version. With several such documents the last one leads; each
    // keeps its own text in unsavedWork.
    if (newer.is_integer()) hint = fill("{}. {}", {prompt, kUnsavedHint});
  }
  if (!names.empty())
    return Stop{StopOutcome::unsaved_work, failure("unsaved_work", fill(kNothingClosedError, {join(names, ", ")}), hint,
                                                   {{"unsavedWork", unsaved}})};
  // Asked only when no document holds work. The outcome is the same, so callers tell the two apart
  // by the error code in the reply.
  if (is_uploading(context, ungated_addin(context, kCompareSeconds)))
    return Stop{StopOutcome::unsaved_work, failure("upload_in_progress", kUploadingError, kUploadingHint)};
  return std::nullopt;
}

// The loop in stop_fusion ends at the first cancelled prompt. Windows closed before it stay
// closed, which is why the text says "past that point".
Stop stopped_for_unsaved_work(const std::vector<UnsavedWork>& unsaved) {
  Json list = Json::array();
  std::vector<std::string> prompts;
  for (const UnsavedWork& work : unsaved) {
    list.push_back(Json::object({{"window", work.window}, {"prompt", work.prompt}}));
    prompts.push_back(work.prompt);
  }
  return {StopOutcome::unsaved_work,
          Json::object({{"success", false},
                        {"errorCode", "unsaved_work"},
                        {"unsavedWork", list},
                        {"error", fill("Fusion was not stopped: it asked to save changes the bridge did not make ({}). "
                                       "The prompt was cancelled, so nothing was saved, discarded or closed past that "
                                       "point.",
                                       {join(prompts, "; ")})},
                        {"_hint", kUnsavedHint}})};
}

// Looks at the failed windows only. The strongest knowledge picks the hint: own scratch first,
// then no_work, then the one for unknown documents. own_only is also returned as nothing_at_risk.
Stop stuck(HandlerContext& context, const Closing& windows, bool no_work) {
  const bool own_only = only_own_documents_changed(context, windows.failed);
  std::vector<std::string> titles;
  for (const MainWindow& window : windows.failed) titles.push_back(window.title);
  Json reply = plain_failure("Graceful stop failed for: " + join(titles, ", "),
                             {{"output", windows.closed.empty() ? "" : "Closed: " + join(windows.closed, ", ")},
                              {"bridgeDocsOnly", own_only},
                              {"_hint", own_only  ? kOwnDocumentsHint
                                        : no_work ? kStuckHint
                                                  : kStuckWithUnknownHint}});
  if (!own_only && !no_work) advise_to_wait(context, reply);
  return {StopOutcome::stuck, std::move(reply), own_only};
}

// Runs only when every window has closed. The processes may outlast the wait, and the result is
// still `stopped`.
Stop stopped(HandlerContext& context, const Closing& windows, const std::vector<std::string>& documents,
             const FusionProcesses& processes) {
  wait_for_end(context, processes, 5);
  // Lets later requests tell this end from a crash, or from the user closing Fusion.
  context.program().lifecycle->ended_fusion_at = now_secs();
  // The process ids belong to the Fusion that has just closed; a later one gets others.
  context.forget_fusion_pids();
  bridge_docs_follow(context.settings_dir(), {});
  const std::string count = std::to_string(windows.closed.size());
  return {
      StopOutcome::stopped,
      Json::object({{"success", true},
                    {"output", fill("Fusion 360 stopped gracefully ({} window{}); {} document(s) closed cleanly first.",
                                    {count, windows.closed.size() == 1 ? "" : "s", std::to_string(documents.size())})},
                    {"data", Json::object({{"documentsClosed", documents}})}})};
}

/// "5 min" counts as missing.
double seconds_for_window(const Json& args) {
  constexpr const char* kName = "closeTimeoutSec";
  const Json& given = args[kName];
  // Only text that is no number is turned away here. Everything else goes to number_arg, with the
  // default to fall back on. The clamp then makes 5 out of 2 and 900 out of 2000.
  const bool is_number = !given.is_text() || parse_number(trim(given.as_text()));
  if (!is_number) ignore_argument(kName, given);
  return std::clamp(is_number ? number_arg(args, kName, kWindowSeconds) : kWindowSeconds, 5.0, 900.0);
}

}  // namespace

std::optional<Json> refuse_beside_second_fusion(HandlerContext& context) {
  // emplace keeps the first title of each process, so two windows of one Fusion count once and
  // cause no refusal.
  std::map<std::int64_t, std::string> titles;  // by process
  for (const MainWindow& window : fusion_main_windows(context).windows) titles.emplace(window.pid, window.title);
  if (titles.size() < 2) return std::nullopt;
  std::vector<std::string> shown;
  for (const auto& [pid, title] : titles) shown.push_back(fill("\"{}\", process {}", {title, std::to_string(pid)}));
  return failure("two_fusions", fill(kTwoFusionsError, {join(shown, "; ")}), kTwoFusionsHint);
}

// Sorts update offers from all other dialogs, since only the others can hold something of the
// user's.
std::optional<Json> refuse_to_close_behind(std::string_view verb, const std::vector<Json>& dialogs,
                                           HandlerContext& context) {
  std::vector<Json> offers, others;
  for (const Json& dialog : dialogs) {
    if (dialog["category"] == Json("update_nag"))
      offers.push_back(dialog);
    else
      others.push_back(dialog);
  }
  // The refusal comes first, so a stop that is turned down leaves the offers open as well.
  if (auto refusal = refuse_behind_users_dialog(verb, others)) return refusal;
  for (const Json& offer : offers) request_close(context, offer["hwnd"].as_int());
  return std::nullopt;
}

// The order matters: whatever can refuse comes before the first document closes, and each later
// step relies on what the earlier ones found out.
Stop stop_fusion(HandlerContext& context, const Json& args, Questions questions) {
  const bool asks_user = questions == Questions::left_to_user;
  const double timeout = seconds_for_window(args);
  std::optional<std::string> unseen;
  const std::vector<Json> dialogs = detect_blocking_dialogs(context, &unseen);
  // Without a view of the dialogs nothing may be closed. The error is passed on as an unreadable
  // window list, so the reply is either `not_running` or `unseen`.
  if (unseen) return nothing_to_close(context, {{}, unseen}, false);
  if (auto refusal = refuse_to_close_behind("fusion_stop", dialogs, context))
    return {StopOutcome::unsaved_work, *std::move(refusal)};
  const Json documents = list_documents(context);
  const bool is_known = documents.is_array();
  // Skipped when the user answers for himself, as he will be asked about each document. It is
  // skipped for an unknown list too; then the prompts during closing have to protect the work.
  if (is_known && !asks_user)
    if (auto refusal = refuse_as_a_whole(context, documents)) return *std::move(refusal);
  // Taken before anything closes, because wait_for_end needs the processes that were there at the
  // start.
  const FusionProcesses processes = fusion_processes(context);
  std::vector<std::string> closed;
  if (!args["skipCleanClose"].is_true()) closed = close_documents_cleanly(context);
  if (!closed.empty()) sleep_secs(0.5);

  // Read only now, since closing documents can change the windows and their titles.
  const MainWindows main = fusion_main_windows(context);
  if (main.windows.empty()) return nothing_to_close(context, main, is_known);
  Closing windows;
  for (const MainWindow& window : main.windows) {
    (asks_user ? let_user_close_window : close_window)(context, window, timeout, windows);
    if (!windows.unsaved.empty() || windows.uploading) break;  // the refusal says that nothing more was closed
  }

  if (!windows.unsaved.empty()) return stopped_for_unsaved_work(windows.unsaved);
  if (windows.uploading)
    return {StopOutcome::unsaved_work, failure("upload_in_progress", kUploadingError, kUploadingHint)};
  if (!windows.failed.empty()) return stuck(context, windows, is_known);
  return stopped(context, windows, closed, processes);
}

Json handle_stop(const Json& args, HandlerContext& context) { return stop_fusion(context, args).reply; }
