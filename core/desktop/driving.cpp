#include "core/desktop/driving.h"

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "embedded/desktop_files.h"

namespace {

constexpr std::size_t kReasonLength = 200;
constexpr double kFrontSeconds = 15;
constexpr int kCaptionMilliseconds = 3000;
constexpr const char* kDrivenFile = "last_driven.json";

bool set_overlay(HandlerContext& context, std::int64_t hwnd, const Json& overlay) {
  const Json args = Json::object({{"hwnd", hwnd}, {"overlay", overlay}});
  return bool(kelo_do("desktop_taskbar", args, context.caller(), 10));
}

std::int64_t window_with_badge(HandlerContext& context) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return state.badge_on;
}

void note_badge(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.badge_on = hwnd;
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

KeloAnswer bring_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason) {
  const Json caption = Json::object(
      {{"text", "Zurn: " + std::string(reason)}, {"id", "velquin-foreground"}, {"expiresInMs", kCaptionMilliseconds}});
  (void)kelo_post("desktop_caption", caption, context.caller(), kFrontSeconds);
  const Json front = Json::object({{"hwnd", hwnd}, {"reason", reason}});
  return kelo_do("desktop_bring_to_front", front, context.caller(), kFrontSeconds);
}

Json foreground_reason_required(std::string_view hint) {
  return failure("foreground_reason_required",
                 "Bringing Fusion to the front takes the user's focus and needs a reason.", {}, {{"_hint", hint}});
}

void focus_log_append(const std::filesystem::path& settings_dir, std::string_view verb, std::string_view outcome,
                      std::string_view reason) {
  const Json event = Json::object({{"at", local_time_text(now_secs(), "%Y-%m-%dT%H:%M:%S")},
                                   {"verb", (verb.starts_with("fusion_") ? "" : "fusion_") + std::string(verb)},
                                   {"outcome", outcome},
                                   {"reason", first_chars(reason, kReasonLength)}});
  // A log that can't be written is no reason to stop.
  (void)append_line(settings_dir / "focus-events.jsonl", json_text(event));
}
