#include "core/desktop/driving.h"

#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "embedded/desktop_files.h"

namespace {

constexpr const char* kDrivenFile = "last_driven.json";

bool set_overlay(HandlerContext& context, std::int64_t hwnd, const Json& overlay) {
  const Json args = Json::object({{"hwnd", hwnd}, {"overlay", overlay}});
  return bool(kelo_do("desktop_taskbar", args, context.caller(), 10));
}

std::int64_t window_with_badge(HandlerContext& context) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return state.window_with_badge;
}

void note_badge(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.window_with_badge = hwnd;
}

}  // namespace

bool taskbar_badge_on(HandlerContext& context, std::int64_t hwnd) {
  const Json badge = Json::object(
      {{"icon", embedded_file(embedded_desktop_files(), "driving_badge.png")}, {"tooltip", "Zurn is driving Fusion"}});
  if (!set_overlay(context, hwnd, badge)) return false;
  note_badge(context, hwnd);
  return true;
}

bool taskbar_badge_off(HandlerContext& context) {
  const std::int64_t hwnd = window_with_badge(context);
  if (hwnd == 0 || !set_overlay(context, hwnd, Json::object({{"badge", "none"}}))) return false;
  note_badge(context, 0);
  return true;
}

bool driving_badge_shown(HandlerContext& context) { return window_with_badge(context) != 0; }

void record_driving_verb(HandlerContext& context) {
  // Where it can't be written, only this program's runs keep another one from tidying up in between.
  (void)write_file_copy(context.settings_dir() / kDrivenFile, json_text(Json::object({{"at", now_secs()}})));
}

std::optional<double> last_driving_at(HandlerContext& context) {
  const Json at = read_json_file(context.settings_dir() / kDrivenFile).value_or(Json())["at"];
  return at.is_number() ? std::optional(at.as_double()) : std::nullopt;
}
