// Managed libraries: EAGLE libraries that Fusion keeps in step with a copy at a library
// service. Fusion reports most failures only as alerts in its canvas, and greys out what
// doesn't apply, so each verb judges by the dialogs and alerts that follow its click.

#include "bridge/common/front_document.h"
#include "bridge/common/refusal.h"
#include "bridge/managed_libraries/managed_menu.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/dialog_closing.h"
#include "core/system/clock.h"

namespace {

// Places of buttons as parts of the dialog's width, for click_in_rect. The first two belong to
// Create New Version, the third to Up to Date. The buttons of Create Managed Library are pressed
// by their names instead.
constexpr double kCancelButton = 0.818, kCreateButton = 0.565, kUpToDateButton = 0.903;
// A push raises this dialog for a library that isn't linked yet, and kPushDialog for one that is.
// The title is all that tells the two cases apart.
constexpr std::string_view kCreateDialog = "Create Managed Library";
constexpr std::string_view kPushDialog = "Create New Version";
constexpr std::string_view kUpToDateDialog = "Up to Date";

constexpr const char* kCreateOutsideHint =
    "fusion_save_to_cloud {documentName, projectName, folderPath} on this library first; a real library save returns a "
    "fileId ending in .flbr (a .f3d means the WRONG document was in front).";
constexpr const char* kNoCreateDialogHint =
    "Push offers Create only for a library that is NOT yet linked. If this library is already linked, "
    "fusion_managed_library_push pushes a new version instead - check fusion_alerts.";
constexpr const char* kCreatedHint =
    "Managed library created; it lives under the account's managed FOLDER on {} (not public - a public search will not "
    "find it). Share it by managing that folder on {}.";

/// Fusion confirms under the title of the dialog that was just answered, and takes its
/// time: until the confirmation is there, nothing has an OK.
bool acknowledge_creation(HandlerContext& context) {
  for (const double deadline = now_secs() + 40; now_secs() < deadline; sleep_secs(1)) {
    // The window found may still be the question itself; the click on OK then fails, and the loop
    // looks again a second later. The wait gets only what is left of the 40 seconds, so it cannot
    // outlast the loop.
    const std::optional<Json> dialog = window_by_title(context, kCreateDialog, deadline - now_secs());
    if (dialog && click_button(context, *dialog, "OK", "acknowledge the managed-library confirmation")) return true;
  }
  return false;
}

// An alert is named first, even if the dialog is open as well. `closed` is also false when Create
// could not be clicked at all.
std::string created_hint(bool closed, bool alerted) {
  if (alerted) return "Fusion raised an alert during the push - read alerts[] and treat this as failed.";
  if (!closed) return "The Create Managed Library dialog is still open: nothing was created. Answer or close it.";
  return fill(kCreatedHint, {kManagedServiceName, kManagedServiceName});
}

// Goes by way of the push command, which offers to create the managed library when there is none.
// Success needs the click on Create, the dialog gone, and no alert since before the first click.
Json managed_library_create(const Json& args, HandlerContext& context) {
  bring_meant_library(args, context);
  const FrontDocument front = front_document(context);
  if (!front.is_in_library_editor()) return not_a_library_reply(front);
  if (const auto refusal = not_in_hub(front, ", so Fusion cannot make it a managed library.", kCreateOutsideHint))
    return *refusal;
  const std::optional<FusionMainWindow> window = fusion_main_window(context);
  // `window` is dereferenced further down without another check, so this relies on refuse not
  // returning.
  if (!window) refuse("no_fusion_window", "Could not locate Fusion's main window to drive the ribbon.");

  // Has to come before any click: alerts up to this one are old, and those after it make the call
  // a failure.
  const std::string last_alert = last_alert_at(context);
  Json steps = Json::array();
  std::optional<Json> dialog = window_by_title(context, kCreateDialog, 0.5);  // a push may have left it open
  // A dialog that is already up is used as it stands, without touching the menu; `steps` then
  // begins with "create".
  if (!dialog) {
    // The result isn't needed, as the dialog that appears, or doesn't, shows whether the click
    // worked.
    managed_library_action(context, *window, ManagedCommand::push, steps);
    dialog = window_by_title(context, kCreateDialog, 25);
  }
  if (!dialog) {
    // Of a library that is managed already. Left open, it would pass for the next push's own.
    if (const auto other = window_by_title(context, kPushDialog, 0.5)) close_dialog(context, *window_handle(*other));
    return Json::object(
        {{"success", false},
         {"errorCode", "create_dialog_missing"},
         {"steps", steps},
         {"alerts", recent_alerts(context, 120)},
         {"error", fill("The {} menu opened but {} never appeared.", {kManagedServiceLabel, kCreateDialog})},
         {"windowRect", window->rect},
         {"_hint", kNoCreateDialogHint}});
  }

  const bool clicked =
      click_button(context, *dialog, "Create", fill("create the managed library on {}", {kManagedServiceName}));
  steps.push_back(Json::object({{"step", "create"}, {"ok", clicked}}));
  // The confirmation is waited for only after a click that worked. If it never gets its OK, the
  // "ok" step is missing from the answer, but that alone doesn't decide the outcome.
  if (clicked && acknowledge_creation(context)) steps.push_back(Json::object({{"step", "ok"}}));
  // After a failed click this is false at once, without the wait. The confirmation bears the same
  // title, so this also waits for that one to go.
  const bool closed = clicked && wait_window_gone(context, kCreateDialog, 5);
  const std::vector<Json> alerts = managed_alerts_after(context, last_alert);
  return Json::object({{"success", closed && alerts.empty()},
                       {"library", front.name},
                       {"steps", steps},
                       {"alerts", alerts},
                       {"warnings", warnings_of_publishing(front)},
                       {"_hint", created_hint(closed, !alerts.empty())}});
}

constexpr const char* kNotLinkedHint =
    "This library is not linked yet - Fusion offered Create Managed Library. Call fusion_managed_library_create "
    "instead (it completes that dialog), or fusion_managed_library_link to attach it to an existing one. The dialog is "
    "still open; answer or close it before the next verb.";
constexpr const char* kNoConfirmationHint =
    "Nothing was pushed. Check that this library is linked to a managed library (fusion_managed_library_link) and read "
    "alerts[].";
constexpr const char* kPushedHint =
    "A new version was pushed to the managed library. Library Manager still shows the IMPORTED version number until "
    "you pull, so the row gains an update-available badge rather than incrementing.";
constexpr const char* kPushFailedHint =
    "The confirmation did not close or Fusion alerted - treat this as NOT pushed and read alerts[].";
constexpr const char* kPushCancelledHint =
    "onConfirm {} answered Fusion's Create New Version prompt with Cancel: nothing was pushed. onConfirm 'create', or "
    "none, pushes.";

// An answered prompt doesn't yet mean a push: for any choice but 'create' the hint says that the
// prompt was cancelled, and quotes the choice.
std::string pushed_hint(bool answered, const std::string& choice) {
  if (!answered) return kPushFailedHint;
  return choice == "create" ? kPushedHint : fill(kPushCancelledHint, {py_str_literal(choice)});
}

// The dialog that follows the click decides. Create Managed Library means that the library isn't
// linked, Create New Version is answered as onConfirm says, and with neither the reply is
// confirm_missing together with the alerts.
Json managed_library_push(const Json& args, HandlerContext& context) {
  ManagedRun run = run_managed_command(args, context, ManagedCommand::push, true);
  // Left open on purpose of the reply's hint: managed_library_create finds this dialog and carries
  // on from it without going through the menu again.
  if (window_by_title(context, kCreateDialog, 6))
    return Json::object({{"success", false},
                         {"errorCode", "not_linked_yet"},
                         {"steps", run.steps},
                         {"dialog", kCreateDialog},
                         {"_hint", kNotLinkedHint}});

  const std::string choice = text_arg(args, "onConfirm", "create");
  const std::optional<Json> dialog = window_by_title(context, kPushDialog, 20);
  if (!dialog)
    return Json::object({{"success", false},
                         {"errorCode", "confirm_missing"},
                         {"steps", run.steps},
                         {"alerts", run.alerts()},
                         {"library", run.library.name},
                         {"error", "Push did not raise the Create New Version confirmation."},
                         {"_hint", kNoConfirmationHint}});

  // Only the exact word 'create' pushes; anything else clicks Cancel, so a misspelt choice
  // publishes nothing.
  const bool push = choice == "create";
  const bool clicked = click_in_rect(context, *dialog, push ? kCreateButton : kCancelButton,
                                     fill("answer Fusion's Create New Version prompt with {}", {choice}));
  sleep_secs(2);
  // `closed` outweighs `clicked`: a click may be sent and still miss the button, and then the
  // dialog stays.
  const bool closed = wait_window_gone(context, kPushDialog, 20);
  const Json confirmed = Json::object({{"prompt", kPushDialog},
                                       {"choice", choice},
                                       {"clicked", clicked},
                                       {"answered", closed},
                                       {"dialogClosed", closed}});
  run.steps.push_back(confirmed);
  // Read after the dialog was answered, so that alerts raised by the push itself are among them.
  const Json alerts = run.alerts();
  const bool answered = closed && alerts.empty();
  // A cancelled push is no success, though nothing went wrong: with onConfirm 'cancel', a closed
  // dialog and no alerts, `answered` is true and `push` false, which gives false.
  return Json::object({{"success", push && answered},
                       {"library", run.library.name},
                       {"steps", run.steps},
                       {"alerts", alerts},
                       {"warnings", run.library.warnings},
                       {"confirmed", confirmed},
                       {"_hint", pushed_hint(answered, choice)}});
}

/// Fusion says so when there is nothing to pull, and waits for an answer.
bool dismiss_up_to_date(ManagedRun& run) {
  // A dialog that doesn't come within the wait gives false, which pull_outcome takes as no sign
  // that the library is current.
  const std::optional<Json> dialog = window_by_title(run.context, kUpToDateDialog, 10);
  if (!dialog) return false;
  const bool clicked =
      click_in_rect(run.context, *dialog, kUpToDateButton, fill("dismiss Fusion's {} dialog", {kUpToDateDialog}));
  sleep_secs(1.5);
  const bool gone = wait_window_gone(run.context, kUpToDateDialog, 20);
  run.steps.push_back(Json::object({{"dialog", kUpToDateDialog}, {"clicked", clicked}, {"dismissed", gone}}));
  // True means that the dialog appeared, not that it went away: the library is current in both
  // cases. Whether it closed is in the step's "dismissed".
  return true;
}

struct PullOutcome {
  bool success;
  std::string hint;
};

// The first case that fits wins, so the order matters: an alert makes the pull fail even if the
// prompt was answered with merge. The check for a missing prompt has to stay ahead of the lines
// that dereference it.
PullOutcome pull_outcome(const std::optional<Json>& prompt, bool up_to_date, bool alerted) {
  if (alerted) return {false, "Fusion raised an alert - read alerts[]."};
  if (up_to_date) return {true, "Already current - Fusion answered with Up to Date."};
  if (!prompt)
    return {false,
            "Neither the update prompt nor Up to Date appeared, so NOTHING was pulled. Fusion greys Pull out on a "
            "library that was never linked - link it first."};
  // This is the button's label and not the verb's argument: 'merge' comes back as Merge Latest
  // Version.
  const std::string choice = py_str_literal((*prompt)["choice"].as_text());
  // False both when the dialog couldn't be measured for the click and when it was still open after
  // the wait.
  if (!(*prompt)["answered"].is_true())
    return {false, fill("The force-update prompt did not take the answer {} - treat this as NOT pulled.", {choice})};
  // Compared with the label of kCancel in managed_menu.cpp. If that label changes, this must
  // follow, or a cancelled pull would be reported as done.
  if ((*prompt)["choice"] == Json("Cancel"))
    return {false, fill("The force-update prompt was answered {}, so NOTHING was pulled.", {choice})};
  return {true, fill("Pulled; the force-update prompt was answered {}.", {choice})};
}

Json managed_library_pull(const Json& args, HandlerContext& context) {
  ManagedRun run = run_managed_command(args, context, ManagedCommand::pull, false);
  // Merges unless told otherwise; a word other than 'merge' or 'replace' cancels the prompt.
  const std::optional<Json> prompt = answer_library_update_prompt(run, text_arg(args, "onUpdatePrompt", "merge"));
  if (prompt) run.steps.push_back(*prompt);
  // Up to Date is looked for only when no prompt came, since Fusion shows one or the other. It is
  // dismissed here so that it doesn't stay in the way of the next verb.
  const bool up_to_date = !prompt && dismiss_up_to_date(run);
  // Must follow both dialogs, because an alert may be raised only once the prompt is answered.
  const Json alerts = run.alerts();
  const PullOutcome outcome = pull_outcome(prompt, up_to_date, !alerts.empty());
  return Json::object({{"success", outcome.success},
                       {"library", run.library.name},
                       {"steps", run.steps},
                       {"alerts", alerts},
                       {"upToDate", up_to_date},
                       {"updatePrompt", prompt},
                       {"_hint", outcome.hint}});
}

Json managed_library_unlink(const Json& args, HandlerContext& context) {
  // The alerts noted before the click are the only measure left once the click went through, so
  // success here means no alert, and the hint speaks of a request.
  const ManagedRun run = run_managed_command(args, context, ManagedCommand::unlink, false);
  // No dialog follows this command, so nothing else would tell.
  if (!run.clicked)
    return failure("click_failed", "The desktop agent did not click Unlink: treat the library as still linked.",
                   "Call fusion_managed_library_unlink again.", {{"library", run.library.name}, {"steps", run.steps}});
  const Json alerts = run.alerts();
  return Json::object({{"success", alerts.empty()},
                       {"library", run.library.name},
                       {"steps", run.steps},
                       {"alerts", alerts},
                       {"_hint", alerts.empty() ? "Unlink requested. Fusion greys this item out on a library that was "
                                                  "never linked, so a silent no-op there is expected."
                                                : "Fusion raised an alert - read alerts[] and treat this as failed."}});
}

}  // namespace

// The hints in this file call these verbs by name with fusion_ in front, so a renamed verb has to
// be renamed in those texts too.
VerbTable managed_verbs() {
  return {
      {.name = "managed_library_create", .handler = drives_editor<managed_library_create>, .owner = "addinOwner"},
      {.name = "managed_library_pull", .handler = drives_editor<managed_library_pull>, .owner = "addinOwner"},
      {.name = "managed_library_push", .handler = drives_editor<managed_library_push>, .owner = "addinOwner"},
      {.name = "managed_library_unlink", .handler = drives_editor<managed_library_unlink>, .owner = "addinOwner"},
  };
}
