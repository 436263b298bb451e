#include "bridge/signin/signin_button.h"

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr double kClickSeconds = 30, kCaptionSeconds = 15, kScreenshotSeconds = 45;
constexpr double kButtonHeight = 0.57;  // where Sign In stands on the welcome screen
constexpr const char* kReason = "signing Fusion in for you (clicking Sign In)";

/// Fusion's window that asks for the sign-in, else the first that could. In another language its title doesn't tell:
/// then it is the main window.
Json signin_window_of_fusion(HandlerContext& context) {
  Json first, main;
  const FusionWindows fusion = fusion_windows(context);
  for (const Json& window : fusion.windows) {
    if (fusion.main && window["hwnd"] == Json(*fusion.main)) main = window;
    const std::string title = lower(window["title"].as_text());
    const bool welcomes = contains(title, "welcome"), signs_in = contains(title, "signing in");
    if (!window["hwnd"].is_integer() || !(contains(title, "autodesk fusion") || welcomes || signs_in)) continue;
    if (welcomes || signs_in) return window;
    if (first.is_null()) first = window;
  }
  return first.is_null() ? main : first;
}

/// Minimised, or too small to show its button.
bool is_shrunken(const Rect& rect) {
  return (rect.height > 0 && rect.height < 400) || (rect.width > 0 && rect.width < 600) || rect_is_minimised(rect);
}

/// Empty when the window is minimised or can't be seen.
Rect place_on_screen(HandlerContext& context, std::int64_t hwnd) {
  for (const Json& window : list_desktop_windows(context).windows)
    if (const Rect rect = rect_normalize(window["rect"]); window_handle(window) == hwnd && !rect_is_minimised(rect))
      return rect;
  return {};
}

/// The record with the `shotId`, wherever the agent put it.
Json find_shot_record(const Json& answer, int depth = 0) {
  if (depth > 5) return Json::object();
  if (answer.is_text()) return find_shot_record(parse_json(answer.as_text()).value_or(Json()), depth + 1);
  if (!answer["coordMap"]["shotId"].is_null()) return answer["coordMap"];
  if (!answer["shotId"].is_null()) return answer;
  for (const char* key : {"data", "output", "result", "response"})
    if (Json found = find_shot_record(answer[key], depth + 1); !found.empty()) return found;
  return Json::object();
}

double first_number(std::initializer_list<Json> values, double otherwise) {
  for (const Json& value : values)
    if (value.is_number()) return value.as_double();
  return otherwise;
}

std::string whole(double number) { return std::to_string(static_cast<std::int64_t>(number)); }

/// The screenshot tells nothing: the window's place on the screen has to do.
ClickOutcome click_on_screen(const HandlerContext& context, std::int64_t hwnd, const Rect& rect, const Json& shot) {
  if (rect.width <= 400 || rect.height <= 300)
    return {false, "",
            fill("screenshot returned no shotId (hwnd={} err={})",
                 {std::to_string(hwnd), first_chars(json_text(shot["error"]), 100)})};
  const std::int64_t x = rect.left + rect.width / 2;
  const auto y =
      static_cast<std::int64_t>(static_cast<double>(rect.top) + kButtonHeight * static_cast<double>(rect.height));
  const Json click = Json::object({{"x", x},
                                   {"y", y},
                                   {"hwnd", hwnd},
                                   {"reason", "signing Fusion in for you (clicking Sign In, screen-space fallback)"}});
  const Json answer = signin_agent_call(context, "desktop_click", click, kClickSeconds);
  const bool clicked = agent_did(answer, {"success", "ok", "status"});
  return {clicked, "screen-fallback",
          fill("screen-space fallback click at ({},{}) rect {}x{}: {}",
               {std::to_string(x), std::to_string(y), std::to_string(rect.width), std::to_string(rect.height),
                clicked ? "ok" : first_chars(json_text(answer["error"]), 80)})};
}

}  // namespace

ClickOutcome uia_click(const HandlerContext& context, std::int64_t hwnd, const std::string& name,
                       const std::optional<ShotPoint>& point, std::string_view caption) {
  const Json button = Json::object({{"hwnd", hwnd}, {"name", name}});
  if (agent_did(signin_agent_call(context, "desktop_ui_click", button, kClickSeconds), {"ok", "clicked", "invoked"}))
    return {true, "uia_background", fill("UIA Invoke on {} (background, no focus steal)", {py_str_literal(name)})};
  if (!point) return {false, "", "no UIA node and no shot coords given"};

  const Json told =
      Json::object({{"text", fill("Zurn: {}", {caption})}, {"id", "velquin-foreground"}, {"expiresInMs", 2500}});
  signin_agent_call(context, "desktop_caption", told, kCaptionSeconds);
  const Json click =
      Json::object({{"space", "image"}, {"shotId", point->shot_id}, {"x", point->x}, {"y", point->y}, {"hwnd", hwnd}});
  if (const Json answer = signin_agent_call(context, "desktop_click", click, kClickSeconds); agent_refused(answer))
    return {false, "", "no UIA node, and the mouse click failed: " + first_chars(json_text(answer), 80)};
  return {true, "foreground_click", "no UIA node; used SendInput (DOES foreground - user was told why)"};
}

ClickOutcome click_fusion_signin(HandlerContext& context) {
  const Json window = signin_window_of_fusion(context);
  if (window.is_null()) return {false, "", "could not find the Fusion window"};
  const std::int64_t hwnd = window["hwnd"].as_int();
  Rect rect = rect_normalize(window["rect"]);
  if (is_shrunken(rect)) {
    const Json restored = Json::object({{"hwnd", hwnd}, {"state", "restore"}});
    signin_agent_call(context, "desktop_set_window_state", restored, kClickSeconds);
    sleep_secs(1.5);
    rect = place_on_screen(context, hwnd);
  }
  const Json shot =
      signin_agent_call(context, "desktop_screenshot_window", Json::object({{"hwnd", hwnd}}), kScreenshotSeconds);
  const Json record = find_shot_record(shot), data = agent_data(shot);
  if (record["shotId"].is_null()) return click_on_screen(context, hwnd, rect, shot);

  const Json& image = record["image"];
  const double width = first_number({data["width"], image["w"], image["width"], record["imageWidth"]}, 1400);
  const double height = first_number({data["height"], image["h"], image["height"], record["imageHeight"]}, 860);
  const ShotPoint point = {record["shotId"], static_cast<std::int64_t>(width / 2),
                           static_cast<std::int64_t>(height * kButtonHeight)};
  ClickOutcome outcome = uia_click(context, hwnd, "Sign In", point, kReason);
  outcome.why += fill(" (image {}x{})", {whole(width), whole(height)});
  return outcome;
}
