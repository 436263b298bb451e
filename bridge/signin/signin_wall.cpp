#include "bridge/signin/signin_wall.h"

#include <algorithm>

#include "bridge/signin/signin_fields.h"
#include "bridge/signin/texts.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/owner_notification.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

// Answers quote texts and write flags as Python does, 'Next' and True: callers know them so.

constexpr double kTypeSeconds = 30, kPressSeconds = 25, kPageSeconds = 4;

std::string wall_in_title(const std::string& window_title) {
  const std::string title = lower(window_title);
  if (contains(title, "2-step verification") || contains(title, "confirm sign-in")) return kCodeWall;
  if (contains(title, "identity manager")) return kHandoffWall;
  return contains(title, "sign in - autodesk") ? kCredentialsWall : "";
}

/// A note or a mail may have a wall's words in its title, too, and typing there would replace its text.
bool may_show_wall(const Json& window) {
  return window["image"].as_text().empty() || is_browser_window(window) || window_belongs_to_fusion(window, {}, false);
}

bool asks_for_password(const std::vector<Json>& fields) {
  return std::ranges::any_of(fields, [](const Json& field) { return contains(uia_element_key(field), "password"); });
}

/// Null when there is none. The first field will do where the page is known to be a sign-in's.
Json find_email_field(const PageForm& form) {
  for (const Json& field : form.fields)
    for (const char* word : {"email", "user"})
      if (contains(uia_element_key(field), word)) return field;
  return form.is_signin && !form.fields.empty() ? form.fields.front() : Json();
}

/// The label of the button that led on; empty when none did.
std::string press_next(const HandlerContext& context, std::int64_t hwnd) {
  for (const char* label : {"Next", "NEXT", "Sign in", "Sign In", "Continue"}) {
    const Json button = Json::object({{"hwnd", hwnd}, {"name", label}});
    const Json pressed = signin_agent_call(context, "desktop_ui_click", button, kPressSeconds);
    // Which member tells the success differs from tool to tool.
    if (agent_did(pressed, {"success", "ok", "status"})) return label;
  }
  return {};
}

}  // namespace

SigninWall signin_wall(HandlerContext& context, const std::vector<std::int64_t>& excluded) {
  SigninWall found;
  for (const Json& window : list_desktop_windows(context).windows) {
    const Json& hwnd = window["hwnd"];
    if (hwnd.is_integer() && std::ranges::find(excluded, hwnd.as_int()) != excluded.end()) continue;
    const std::string wall = wall_in_title(window["title"].as_text());
    if (wall.empty() || !may_show_wall(window) || (wall == kCredentialsWall && found)) continue;
    found = {wall, hwnd, {}, false};
    if (wall == kCodeWall) break;
  }
  return found;
}

SigninWall drive_credentials_wall(HandlerContext& context, SigninWall wall, const std::optional<std::string>& email) {
  if (wall.kind != kCredentialsWall || !wall.hwnd.is_integer()) return wall;
  const std::int64_t hwnd = wall.hwnd.as_int();
  const PageForm form = read_form(context, hwnd);
  if (!form.stranger.empty()) {
    wall.report = fill("typed nothing: the page is at {}, which isn't Autodesk's", {form.stranger});
    return wall;
  }
  if (asks_for_password(form.fields)) {
    wall.kind = kPasswordWall;
    wall.report = "password field present - the human step";
    return wall;
  }
  const Json field = email ? find_email_field(form) : Json();
  if (field.is_null()) return wall;
  if (!agent_did(fill_field(context, hwnd, field, *email, kTypeSeconds), {"success", "ok"})) return wall;
  wall.report = fill("typed email {} into {} (background UIA)", {py_str_literal(*email), field_label(field)});
  const std::string pressed = press_next(context, hwnd);
  if (pressed.empty()) return wall;
  wall.advanced = true;
  wall.report += "; invoked " + py_str_literal(pressed);
  sleep_secs(kPageSeconds);
  if (asks_for_password(read_form(context, hwnd).fields)) {
    wall.kind = kPasswordWall;
    wall.report += "; page advanced to the PASSWORD step";
  }
  return wall;
}

bool notify_wall_owner(HandlerContext& context, const std::string& wall) {
  const Texts notices = signin_texts("notices");
  const Texts notice = notices[notices.contains(wall) ? wall : "other"];
  return handle_notify_owner(
             Json::object({{"title", notice["title"].text()}, {"body", notice["body"].text()}, {"level", "warning"}}),
             context)["success"]
      .is_true();
}

std::string wall_hint(const std::string& wall, bool delivered) {
  const Texts walls = signin_texts("walls");
  return fill(signin_texts("wall_told").text(), {py_literal(delivered)}) +
         walls[walls.contains(wall) ? wall : kCredentialsWall].text();
}
