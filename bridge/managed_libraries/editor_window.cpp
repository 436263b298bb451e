/*
 * Finds Fusion's windows by their titles, waits for dialogs to come and go, and clicks in them by
 * screen position or by the name of a control. Looking goes through fusion_windows, acting through
 * the desktop agent, whose failures come back as {} or false. Nothing is remembered between calls:
 * the windows are listed anew each time, so callers pass a list of handles to tell dialogs that
 * were there before from new ones. Alerts are read separately, and the time of the last one serves
 * as the mark from which later ones count.
 */
#include "bridge/managed_libraries/editor_window.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/alerts.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// The time limit for restoring the window and for clicks at a position; click_button takes its
// limit from the caller.
constexpr double kClickSeconds = 25;
/// Where the buttons of Fusion's dialogs stand, as a part of the height.
constexpr double kButtonRow = 0.824;

/// The titles of the dialogs about managed libraries.
constexpr std::string_view kEnglishTitles[] = {"Create Managed Library", "Create New Version", "Library Manager",
                                               "Select Managed Library", "Up to Date",         "Update"};
constexpr const char* kNeedsEnglish =
    "Fusion showed '{}', which this verb can't read: it goes by English texts, and Fusion's language is {}. The dialog "
    "was closed, and nothing was changed.";
constexpr const char* kNeedsEnglishHint =
    "Let the user do this step in Fusion, or set its language to English (Preferences, General) and restart it.";

// One spot on the ribbon. Its name goes into the answer as the step.
struct RibbonPlace {
  std::string_view name;
  double x, y;  // from the corner of the client area, at 96 DPI
};
// In the order of RibbonPoint.
constexpr RibbonPlace kRibbon[] = {
    {"manage_tab", 296, 53}, {"group", 455, 113}, {"group_alt", 455, 103}, {"open_icon", 352, 86}};

// The title alone wouldn't do, so the kind must be "normal" as well.
bool is_main(const Json& window) {
  return contains(window["title"].as_text(), "Autodesk Fusion") && window["kind"] == Json("normal");
}

/// Fusion's own name stands in the title of the main window, beside that of any
/// document, and on the offer of a new version: neither is a dialog about a library.
bool is_dialog(const Json& window) {
  return window_is_visible(window) && !contains(lower(window["title"].as_text()), "fusion");
}

// Takes the first match. A main window without a usable handle counts as none, which is why
// fusion_main_window can dereference window_handle without a check.
std::optional<Json> find_main(HandlerContext& context) {
  const std::vector<Json> windows = fusion_windows(context).windows;
  const auto found = std::ranges::find_if(windows, is_main);
  return found == windows.end() || !window_handle(*found) ? std::nullopt : std::optional(*found);
}

// A known title anywhere in this one is enough, in any letter case: "Update library" passes
// because it contains "Update".
bool is_english(std::string_view title) {
  return std::ranges::any_of(kEnglishTitles,
                             [&](std::string_view known) { return contains(lower(title), lower(known)); });
}

/// "German"
std::string fusion_language(HandlerContext& context) {
  // The fallback completes the sentence of kNeedsEnglish when the script yields no name.
  const std::string name = run_script(context, embedded_script("scripts/read_language.py"))["data"]["result"].as_text();
  return name.empty() ? "another one" : name;
}

// Points into `windows`, so the result is good only while the caller keeps that vector; null when
// nothing matches.
const Json* find_titled(const std::vector<Json>& windows, std::string_view text, const WindowHandles& ignored) {
  const std::string wanted = lower(text);
  const auto found = std::ranges::find_if(windows, [&](const Json& window) {
    return is_dialog(window) && contains(lower(window["title"].as_text()), wanted) &&
           std::ranges::find(ignored, window["hwnd"].as_int()) == ignored.end();
  });
  return found == windows.end() ? nullptr : &*found;
}

}  // namespace

Json managed_kelo_call(HandlerContext& context, std::string_view tool, const Json& args, double timeout_seconds) {
  const KeloAnswer answer = kelo_post(tool, args, context.caller(), timeout_seconds);
  return answer ? answer.value() : Json::object();
}

std::optional<FusionMainWindow> fusion_main_window(HandlerContext& context) {
  std::optional<Json> window = find_main(context);
  if (window && (*window)["minimized"].is_true()) {
    managed_kelo_call(context, "desktop_set_window_state",
                      Json::object({{"hwnd", (*window)["hwnd"]}, {"state", "restore"}}), kClickSeconds);
    // Looked up again, because the entry read before the restore holds the rect of the minimised
    // window.
    window = find_main(context);
  }
  if (!window) return std::nullopt;
  const std::int64_t hwnd = *window_handle(*window);
  return FusionMainWindow{hwnd, (*window)["rect"], context.host().window_dpi_scale(hwnd)};
}

bool managed_click(HandlerContext& context, std::string_view tool, const Json& args) {
  return static_cast<bool>(kelo_do(tool, args, context.caller(), kClickSeconds));
}

WindowHandles shown_dialogs(HandlerContext& context) {
  WindowHandles handles;
  for (const Json& window : fusion_windows(context).windows)
    if (is_dialog(window)) handles.push_back(window["hwnd"].as_int());
  return handles;
}

// Leaves a successful reply alone. Otherwise it goes through the dialogs with a title that weren't
// in `before`: English ones stay open, the others are closed, and only those confirmed closed are
// named. With handle 10 in `before` and 10 and 22 on the screen, only 22 can be closed. If none
// was, the reply goes back as the verb gave it.
Json close_unread_dialogs(Json reply, const WindowHandles& before, HandlerContext& context) {
  if (reply["success"].is_true()) return reply;
  std::vector<std::string> closed;
  for (const Json& window : fusion_windows(context).windows) {
    const std::int64_t hwnd = window["hwnd"].as_int();
    const std::string& title = window["title"].as_text();
    if (!is_dialog(window) || title.empty() || std::ranges::find(before, hwnd) != before.end()) continue;
    if (is_english(title) || !close_dialog(context, hwnd).closed) continue;
    closed.push_back(title);
  }
  if (closed.empty()) return reply;
  reply.merge(Json::object({{"errorCode", "needs_english"},
                            {"error", fill(kNeedsEnglish, {join(closed, "', '"), fusion_language(context)})},
                            {"dialogsClosed", closed},
                            {"_hint", kNeedsEnglishHint}}));
  return reply;
}

std::optional<Json> window_by_title(HandlerContext& context, std::string_view text, double timeout_seconds,
                                    const WindowHandles& ignored) {
  const double deadline = now_secs() + timeout_seconds;
  while (now_secs() < deadline) {
    const std::vector<Json> windows = fusion_windows(context).windows;
    // Answers a copy, since the list it points into ends with this turn of the loop.
    if (const Json* window = find_titled(windows, text, ignored)) return *window;
    sleep_secs(0.8);
  }
  return std::nullopt;
}

// A list that came with an error proves nothing, so it is asked for again until the time is up; an
// empty list from a failed query would otherwise pass for a closed dialog.
bool wait_window_gone(HandlerContext& context, std::string_view text, double timeout_seconds,
                      const WindowHandles& ignored) {
  const double deadline = now_secs() + timeout_seconds;
  while (now_secs() < deadline) {
    const FusionWindows list = fusion_windows(context);
    if (!list.error && !find_titled(list.windows, text, ignored)) return true;
    sleep_secs(1);
  }
  return false;
}

bool click_button(HandlerContext& context, const Json& dialog, std::string_view name, std::string_view reason,
                  double timeout_seconds) {
  const Json args = Json::object({{"hwnd", dialog["hwnd"]}, {"name", name}, {"reason", reason}});
  const Json answer = managed_kelo_call(context, "desktop_ui_click", args, timeout_seconds);
  // An answer without "success", such as the {} of a failed call, counts as not pressed.
  return json_find_key(answer, "success").value_or(Json()).is_true();
}

void managed_click_cancel(HandlerContext& context, const Json& dialog, std::string_view reason) {
  click_button(context, dialog, "Cancel", reason);
}

// Scales the place by the window's DPI and adds the corner of the client area. For manage_tab at
// scale 1.5 with the corner at (100, 40), x is 296 * 1.5 + 100 = 544 and y is 53 * 1.5 + 40 =
// 119.5, cut to 119. The answer tells where the click was aimed, not whether the agent made it.
Json click_ui_point(HandlerContext& context, const FusionMainWindow& window, RibbonPoint point,
                    std::string_view reason) {
  // The enum value is the index, so a new RibbonPoint needs its entry at the same position in
  // kRibbon.
  const RibbonPlace& place = kRibbon[static_cast<int>(point)];
  const auto [left, top] = context.host().client_origin(window.hwnd);
  const auto x = static_cast<std::int64_t>(place.x * window.dpi_scale + left);
  const auto y = static_cast<std::int64_t>(place.y * window.dpi_scale + top);
  managed_kelo_call(context, "desktop_click",
                    Json::object({{"hwnd", window.hwnd}, {"x", x}, {"y", y}, {"cursor", false}, {"reason", reason}}),
                    kClickSeconds);
  return Json::object({{"step", place.name}, {"at", Json::array({x, y})}, {"scale", window.dpi_scale}});
}

// A rect at left 100, top 200, 500 wide and 300 high with a fraction of 0.5 gives x = 350 and y =
// 200 + 0.824 * 300 = 447.2, cut to 447.
bool click_in_rect(HandlerContext& context, const Json& dialog, double width_fraction, std::string_view reason) {
  const Json& rect = dialog["rect"];
  const double width = rect["width"].as_double(), height = rect["height"].as_double();
  // Written as !(width > 0) so that NaN is turned away along with zero and negative sizes.
  if (!rect["left"].is_number() || !rect["top"].is_number() || !(width > 0) || !(height > 0)) return false;
  const auto x = static_cast<std::int64_t>(rect["left"].as_double() + width_fraction * width);
  const auto y = static_cast<std::int64_t>(rect["top"].as_double() + kButtonRow * height);
  return managed_click(
      context, "desktop_click",
      Json::object({{"x", x}, {"y", y}, {"hwnd", dialog["hwnd"]}, {"cursor", false}, {"reason", reason}}));
}

std::vector<Json> recent_alerts(HandlerContext& context, double seconds) {
  return handle_alerts(context.host(), seconds)["alerts"].items();
}

std::string last_alert_at(HandlerContext& context) {
  const std::vector<Json> alerts = recent_alerts(context, 3600);
  // The list runs from old to new, so the last entry is the latest.
  return alerts.empty() ? "" : alerts.back()["at"].as_text();
}

// Compares the times as text, which needs them in a form that sorts by time. An empty `at`, from
// last_alert_at when there was no alert, keeps every alert that has a time. Nothing older than 300
// seconds is seen.
std::vector<Json> managed_alerts_after(HandlerContext& context, std::string_view at) {
  std::vector<Json> alerts = recent_alerts(context, 300);
  std::erase_if(alerts, [&](const Json& alert) { return alert["at"].as_text() <= at; });
  return alerts;
}
