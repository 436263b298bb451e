// Verbs on Fusion's windows and dialogs, and on the person at the desktop. They
// work while the add-in is busy, in the background, and on no other program's windows.

#include <cmath>

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/foreground.h"
#include "core/desktop/owner_notification.h"
#include "core/desktop/screenshots.h"
#include "core/desktop/taskbar.h"
#include "core/desktop/windows.h"
#include "os-win/os_host.h"

namespace {

// Passed with each key press, click and close; the screenshot in click_point has a limit of its
// own.
constexpr double kInputSeconds = 15;
constexpr double kTypingSeconds = 30;
constexpr const char* kDialogsHint =
    "Each dialog carries its title, text and buttons, read through UI Automation (no screenshot needed), and `whose` "
    "it is. The bridge expires leftovers, and what its own commands raised, by itself before the next add-in verb, and "
    "never the user's; fusion_state reports the same list plus the window capture. In-canvas alerts that have no "
    "window are in fusion_alerts.";

// The shared answer for when the agent can't tell. It keeps "unknown" apart from "there is none",
// which would call for a different next move.
Json agent_unavailable(std::string_view why) {
  return failure("kelo_loopback_unavailable", why,
                 "The desktop agent reads and moves Fusion's windows. Retry when it answers.");
}

Json check_dialogs(const Json&, HandlerContext& context) {
  std::optional<std::string> problem;
  // The reply stays a success even when detection met a problem, so a `count` of 0 has to be read
  // together with `notSeenWhy`.
  const std::vector<Json> dialogs = detect_blocking_dialogs(context, &problem);
  Json reply = success({{"count", dialogs.size()},
                        {"dialogs", dialogs},
                        {"output", fill("{} dialog(s) open", {std::to_string(dialogs.size())})},
                        {"_hint", kDialogsHint}});
  // No dialog seen is not the same as none there.
  if (problem) reply.set("notSeenWhy", *problem);
  return reply;
}

Json window_info(const Json&, HandlerContext& context) {
  const FusionWindows fusion = fusion_windows(context);
  if (fusion.unavailable) return agent_unavailable(*fusion.error);
  const std::vector<Json> dialogs = detect_blocking_dialogs(context);
  // `count` belongs to `dialogs`, not to `windows`: three windows with one dialog among them give
  // a count of 1.
  return success({{"hwnd", fusion.main},
                  {"title", fusion.main_title},
                  {"signingIn", fusion.signing_in},
                  {"windows", fusion.windows},
                  {"count", dialogs.size()},
                  {"dialogs", dialogs}});
}

Json dismiss_dialogs(const Json& args, HandlerContext& context) {
  // `uploadStillActive` has three cases: true marks the taskbar, present but not true clears it,
  // and absent leaves it as it is, since the reply then says nothing about uploads.
  const Json reply = dismiss_blocking_dialogs(args, context);
  // The taskbar says that packages are on their way to the hub. Nobody sees them arrive: the next slow verb clears it.
  if (reply["uploadStillActive"].is_true())
    taskbar_flash(context, 100);
  else if (reply.contains("uploadStillActive"))
    taskbar_clear(context);
  return reply;
}

Json dismiss_recovery(const Json&, HandlerContext& context) {
  const RecoveryDismissal result = handle_dismiss_recovery(context, 5);
  // Tested first because an open prompt still needs an answer, whatever was moved. The message
  // depends on whether files were left behind; the account of the moved files goes along in either
  // case.
  if (result.left_open)
    return failure("recovery_prompt_open",
                   result.relocated.left > 0
                       ? "The recovery prompt stays open: a file that it offers couldn't be moved."
                       : "A recovery prompt is still open: it did not take the answer, or the user is at it.",
                   "fusion_check_dialogs shows it with its buttons; fusion_click_fusion presses one by name.",
                   {{"relocated", result.relocated.to_json()}});
  // If nothing was dismissed and the windows can't be listed, "No recovery prompt was open" would
  // be a guess, so the answer is that it is unknown. After a dismissal the listing problem doesn't
  // matter.
  if (const auto problem = list_fusion_windows(context, WindowSearch::desktop).error; problem && !result.dismissed)
    return agent_unavailable("Whether a recovery prompt is open is unknown: " + *problem)
        .merge(Json::object({{"relocated", result.relocated.to_json()}}));
  return success({{"dismissed", result.dismissed},
                  {"relocated", result.relocated.to_json()},
                  {"output", result.dismissed ? "Recovery prompt dismissed in the background; the recovery files were "
                                                "moved, not deleted."
                                              : "No recovery prompt was open."}});
}

Json relocate_recovery(const Json&, HandlerContext& context) {
  return success({{"relocated", handle_relocate_recovery(context).to_json()},
                  {"_hint",
                   "Files are moved to ~/.zurn/recovery/fusion/<stamp>/, never deleted. fusion_start does this by "
                   "itself before every launch."}});
}

// Clicks and keys

/// A window of Fusion, or the answer that says why there is none to work on.
struct Target {
  // Stays 0 whenever `refusal` is set, so callers must test `refusal` before they use the handle.
  std::int64_t hwnd = 0;
  std::optional<Json> refusal;
};

Target check_target(HandlerContext& context, std::int64_t hwnd) {
  const std::string number = std::to_string(hwnd);
  // Only `open` lets the handle through. The other states get separate answers because the caller
  // has to do something different in each: choose another window, keep to Fusion's, or retry
  // later.
  switch (window_state(context, hwnd)) {
    case WindowState::open: return {hwnd, std::nullopt};
    case WindowState::gone:
      return {0, failure("window_not_found", fill("No window {} is open.", {number}),
                         "fusion_window_info lists Fusion's windows.")};
    case WindowState::foreign:
      return {0, failure("not_fusions_window", fill("Window {} does not belong to Fusion.", {number}),
                         "This program touches Fusion's windows only; fusion_window_info lists them.")};
    case WindowState::unknown: break;
  }
  return {0, agent_unavailable("The desktop agent does not list windows.")};
}

/// The handle that the caller gives, also as a text; 0 for what is none.
std::int64_t handle_arg(const Json& args) {
  const Json& hwnd = args["hwnd"];
  // A text such as " 4711 " gives 4711, and "abc" gives 0. Callers treat 0 as no usable handle.
  return hwnd.is_text() ? parse_integer(trim(hwnd.as_text())).value_or(0) : hwnd.as_int();
}

Json no_such_handle() {
  return failure("bad_args", "No window was named.", "Pass an hwnd that fusion_window_info lists.");
}

/// Input of the program's would land in the middle of the user's.
std::optional<Json> refuse_while_user_types(HandlerContext& context, std::int64_t hwnd) {
  // Both conditions must hold: the dialog is the user's, and they were at work in Fusion within
  // the last 30 seconds. A dialog of the user's that is left alone is not refused here.
  if (!is_users_dialog(context, hwnd) || !context.host().user_works_in_fusion(kTypingSeconds)) return std::nullopt;
  return failure("blocked_by_dialog", "The user is working in that dialog right now.",
                 "Wait until they have finished; only what they ask you to answer is yours to answer.",
                 {{"whose", "user"}, {"hwnd", hwnd}});
}

/// The window that the caller names, else the dialog in front, else the main window.
Target find_target(HandlerContext& context, const Json& args) {
  // handle_arg gives 0 for a missing handle and for an unreadable one alike. The test after this
  // block separates them: "abc" is refused, while a missing handle or the number 0 goes on to the
  // search for a window.
  if (const std::int64_t named = handle_arg(args)) {
    if (auto refusal = refuse_while_user_types(context, named)) return {0, std::move(refusal)};
    return check_target(context, named);
  }
  // What was meant for one window must not go to another.
  if (!args["hwnd"].is_null() && args["hwnd"] != Json(0)) return {0, no_such_handle()};
  // Without a handle, the agent would take whatever window is in front.
  const std::vector<Json> dialogs = detect_blocking_dialogs(context);
  // The refusal and the choice below use the same list, and the refusal comes first, so the loop
  // can't pick a dialog while the user's is in the way. For the verb "send_key" the name passed is
  // "fusion_send_key".
  if (auto refusal = refuse_behind_users_dialog("fusion_" + context.verb, dialogs)) return {0, std::move(refusal)};
  // The first dialog with a handle wins; one without a handle can't be addressed and is passed
  // over.
  for (const Json& dialog : dialogs)
    if (const auto hwnd = window_handle(dialog)) return {*hwnd, std::nullopt};
  const FusionWindows fusion = fusion_windows(context);
  // A known main window is used right away. Only without one does it matter why: the agent gave no
  // information, or Fusion really shows no window.
  if (fusion.main) return {*fusion.main, std::nullopt};
  if (fusion.unavailable) return {0, agent_unavailable(*fusion.error)};
  return {0, failure("fusion_not_running", "Fusion shows no window.", "Call fusion_start.")};
}

Json input_reply(const KeloAnswer& answer, std::int64_t hwnd) {
  // The handle is in the success and in the failure alike, so a caller who named no window learns
  // which one was chosen.
  if (answer) return success({{"hwnd", hwnd}, {"_hint", "fusion_window_info shows what is open now."}});
  return failure("input_failed", kelo_error_text(answer.error()),
                 "fusion_window_info shows Fusion's windows and their buttons.", {{"hwnd", hwnd}});
}

Json send_key(const Json& args, HandlerContext& context) {
  const std::string key = text_arg(args, "key");
  // Checked before any window is looked for, so an incomplete call ends without asking the agent.
  if (key.empty()) return failure("bad_args", "No key was named.", "Pass {\"key\": \"escape\"}.");
  const Target target = find_target(context, args);
  if (target.refusal) return *target.refusal;
  // The agent takes a list of keys, but a call of this verb presses exactly one.
  const Json press = Json::object({{"hwnd", target.hwnd}, {"keys", Json::array({key})}});
  return input_reply(kelo_do("desktop_press_key", press, context.caller(), kInputSeconds), target.hwnd);
}

/// A point of the window's picture; the agent finds it on the screen, wherever the window is by now.
KeloAnswer click_point(HandlerContext& context, const Json& args, std::int64_t hwnd) {
  // A `shotId` from the caller ties x and y to the picture that they were read from. Without one,
  // a new picture is taken just to give the agent a frame for the coordinates.
  Json shot_id = args["shotId"];
  if (shot_id.is_null()) {
    const KeloAnswer shot =
        kelo_post("desktop_screenshot_window", Json::object({{"hwnd", hwnd}}), context.caller(), 40);
    // Handed back as if it were the click's own answer, so input_reply reports the failed picture
    // as "input_failed" and nothing is clicked.
    if (!shot) return shot;
    shot_id = shot.value()["shotId"];
  }
  // Fractions are rounded to whole pixels, halves away from zero: 10.5 becomes 11.
  const auto pixel = [&](std::string_view key) { return std::llround(number_arg(args, key)); };
  const Json click =
      Json::object({{"space", "image"}, {"shotId", shot_id}, {"hwnd", hwnd}, {"x", pixel("x")}, {"y", pixel("y")}});
  return kelo_do("desktop_click", click, context.caller(), kInputSeconds);
}

Json click_fusion(const Json& args, HandlerContext& context) {
  const std::string name = text_arg(args, "name");
  // One coordinate alone is not enough: x without y is refused unless a name is given.
  if (name.empty() && !(arg_number(args, "x") && arg_number(args, "y")))
    return failure("bad_args", "Nothing to click was named.",
                   "Pass the name of a button, or x and y in pixels of the window's screenshot.");
  const Target target = find_target(context, args);
  if (target.refusal) return *target.refusal;
  // A name wins over coordinates: when both are passed, x and y are ignored and the button is
  // found by its name.
  if (name.empty()) return input_reply(click_point(context, args, target.hwnd), target.hwnd);
  const Json click = Json::object({{"hwnd", target.hwnd}, {"name", name}});
  return input_reply(kelo_do("desktop_ui_click", click, context.caller(), kInputSeconds), target.hwnd);
}

Json close_window(const Json& args, HandlerContext& context) {
  const std::int64_t hwnd = handle_arg(args);
  // Unlike a click or a key, closing has no default target: without a handle it is refused, never
  // turned on the dialog in front.
  if (hwnd == 0) return no_such_handle();
  const Target target = check_target(context, hwnd);
  if (target.refusal) return *target.refusal;
  if (auto refusal = refuse_while_user_types(context, hwnd)) return *std::move(refusal);
  // If no main window is known, `main` is empty and equals no handle, so the close goes ahead.
  if (fusion_windows(context).main == hwnd)
    return failure("main_window", "That is Fusion's main window: closing it ends Fusion.",
                   "fusion_stop ends Fusion and looks after unsaved work.");
  const Json close = Json::object({{"hwnd", hwnd}});
  return input_reply(kelo_do("desktop_close_window", close, context.caller(), kInputSeconds), hwnd);
}

/// The one verb that takes the user's focus, so it must say why.
Json foreground(const Json& args, HandlerContext& context) {
  // `foregroundReason` is the second name of the argument, used when `reason` doesn't supply a
  // text.
  const std::string given = text_arg(args, "reason", text_arg(args, "foregroundReason"));
  // Trimmed, so that a reason made of blanks counts as none.
  const std::string reason(trim(given));
  // Written before anything is tried, so refused calls are logged too. An entry "foreground" says
  // that focus was asked for with a reason, not that the window came to the front.
  focus_log_append(context.settings_dir(), "foreground", reason.empty() ? "refused" : "foreground", reason);
  if (reason.empty())
    return foreground_reason_required("Only when the USER asks to watch: pass {\"reason\": \"<why>\"}.");
  const FusionWindows fusion = fusion_windows(context);
  if (fusion.unavailable) return agent_unavailable(*fusion.error);
  // Reached only when the agent did answer, so a missing main window can be reported as Fusion not
  // running.
  if (!fusion.main) return failure("fusion_not_running", "Fusion shows no window.", "Call fusion_start.");
  return input_reply(bring_to_front(context, *fusion.main, reason), *fusion.main);
}

}  // namespace

// Joins the handlers above with handle_notify_owner and screenshot_fusion, which come from the
// included desktop headers. Only the two verbs that just list windows and dialogs are marked
// `only_reads`; a handler that starts to change something must lose that mark.
VerbTable desktop_verbs() {
  return {
      {.name = "check_dialogs", .handler = check_dialogs, .only_reads = true},
      {.name = "click_fusion", .handler = click_fusion},
      {.name = "close_window", .handler = close_window},
      {.name = "dismiss_blocking_dialogs", .handler = dismiss_dialogs},
      {.name = "dismiss_recovery", .handler = dismiss_recovery},
      {.name = "foreground", .handler = foreground},
      {.name = "notify_owner", .handler = handle_notify_owner},
      {.name = "relocate_recovery", .handler = relocate_recovery},
      {.name = "screenshot_fusion", .handler = screenshot_fusion, .owner = "addinOwner"},
      {.name = "send_key", .handler = send_key},
      {.name = "window_info", .handler = window_info, .only_reads = true},
  };
}
