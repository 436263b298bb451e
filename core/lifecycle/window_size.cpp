#include "core/lifecycle/window_size.h"

#include <algorithm>
#include <functional>

#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"

namespace {

constexpr double kWantedShare = 0.92;
constexpr double kLargeEnoughShare = 0.6;
constexpr const char* kMaximised = "already maximized (user's choice)";
constexpr const char* kRecord = "fusionWindowSize";
constexpr double kAtWorkSeconds = 60;
constexpr const char* kLaunched = "launchedFusion";
constexpr const char* kReason =
    "Fusion's window was small enough to squint at; grown to 92% of the work area without activating it";

Json not_sized(const char* why) { return Json::object({{"sized", false}, {"why", why}}); }

Json size_of(const Rect& rect) { return Json::array({rect.width, rect.height}); }

Json main_record(const FusionWindows& fusion) {
  const auto found = std::find_if(fusion.windows.begin(), fusion.windows.end(),
                                  [&](const Json& window) { return window_handle(window) == fusion.main; });
  return found == fusion.windows.end() ? Json() : *found;
}

bool holds_centre(const Rect& area, const Rect& window) {
  const std::int64_t x = window.left + window.width / 2, y = window.top + window.height / 2;
  return area.left <= x && x < area.left + area.width && area.top <= y && y < area.top + area.height;
}

/// The monitor on which the window's centre lies, else the primary one, else null.
Json monitor_of(const Rect& window, const Json& monitors) {
  for (const Json& monitor : monitors.items())
    if (holds_centre(rect_normalize(monitor["bounds"]), window)) return monitor;
  for (const Json& monitor : monitors.items())
    if (monitor["primary"].is_true()) return monitor;
  return {};
}

Rect centred_in(const Rect& area) {
  Rect rect;
  rect.width = static_cast<std::int64_t>(kWantedShare * static_cast<double>(area.width));
  rect.height = static_cast<std::int64_t>(kWantedShare * static_cast<double>(area.height));
  rect.left = area.left + (area.width - rect.width) / 2;
  rect.top = area.top + (area.height - rect.height) / 2;
  return rect;
}

bool program_launched_fusion(HandlerContext& context) {
  const Json launched = prefs_get(context.settings_dir(), kLaunched).value_or(Json());
  return std::ranges::any_of(context.host().fusion_pids(), [&](std::uint32_t pid) {
    return std::ranges::find(launched.items(), Json(pid)) != launched.items().end();
  });
}

/// The window as it was when it was first seen, {"window", "size", "settled"}; kept, since it may outlive the program.
class SizeRecord {
 public:
  SizeRecord(HandlerContext& context, std::int64_t hwnd, const Rect& window) : context_(context) {
    const Json id = Json::array({hwnd, Json(context.fusion_pids())});
    record_ = prefs_get(context.settings_dir(), kRecord).value_or(Json());
    if (record_["window"] == id) return;
    record_ = Json::object({{"window", id}, {"size", size_of(window)}, {"settled", !program_launched_fusion(context)}});
    keep();
  }

  /// From now on the window is left alone.
  void settle() {
    record_.set("settled", true);
    keep();
  }
  bool is_settled() const { return record_["settled"].is_true(); }
  bool has_size(const Rect& window) const { return record_["size"] == size_of(window); }

 private:
  /// Without it, the window counts as new once more.
  void keep() { (void)prefs_set(context_.settings_dir(), kRecord, record_); }

  HandlerContext& context_;
  Json record_;
};

/// `move` tells whether the window took the rectangle.
Json grow(HandlerContext& context, std::int64_t hwnd, const Rect& window, const Rect& area,
          const std::function<bool(const Rect&)>& move) {
  SizeRecord record(context, hwnd, window);
  if (!record.has_size(window)) record.settle();
  if (record.is_settled()) return not_sized("its size is the user's choice");
  if (context.host().user_works_in_fusion(kAtWorkSeconds)) return not_sized("the user works in it");
  if (area.width <= 0 || area.height <= 0) return not_sized("GetMonitorInfo failed");
  record.settle();
  if (static_cast<double>(window.width * window.height) >=
      kLargeEnoughShare * static_cast<double>(area.width) * static_cast<double>(area.height))
    return Json::object(
        {{"sized", false}, {"why", "already large enough"}, {"current", size_of(window)}, {"workArea", size_of(area)}});
  const Rect wanted = centred_in(area);
  return Json::object({{"sized", move(wanted)},
                       {"from", size_of(window)},
                       {"to", size_of(wanted)},
                       {"workArea", size_of(area)},
                       {"hwnd", hwnd},
                       {"why", "grew to 92% of the work area without activating it"}});
}

}  // namespace

void note_launched_fusion(HandlerContext& context) {
  // Without it, the window stays as small as it is.
  (void)prefs_set(context.settings_dir(), kLaunched, Json(context.host().fusion_pids()));
}

Json size_fusion_window(HandlerContext& context) {
  if (!kelo_client_from_env()) return not_sized("no kelo loopback");
  const FusionWindows fusion = fusion_windows(context);
  if (!fusion.main) return not_sized("no fusion window");
  const Json record = main_record(fusion);
  if (record["maximized"].is_true() || record["state"] == Json("maximized")) return not_sized(kMaximised);
  const KeloAnswer display = kelo_post("display", Json::object(), context.caller(), 10);
  if (!display) return not_sized("display query failed");

  const Rect window = rect_normalize(record["rect"]);
  const Json monitor = monitor_of(window, display.value()["monitors"]);
  const Rect area = rect_normalize(monitor["workArea"].is_object() ? monitor["workArea"] : monitor["bounds"]);
  return grow(context, *fusion.main, window, area, [&](const Rect& wanted) {
    const Json bounds = Json::object({{"hwnd", *fusion.main},
                                      {"x", wanted.left},
                                      {"y", wanted.top},
                                      {"w", wanted.width},
                                      {"h", wanted.height},
                                      {"restore", false}});
    return static_cast<bool>(kelo_do("desktop_set_window_bounds", bounds, context.caller(), 10));
  });
}

Json size_window_on_sweep(HandlerContext& context, const FusionWindows& fusion) {
  const std::int64_t hwnd = fusion.main.value();
  if (context.host().window_is_maximised(hwnd)) return not_sized(kMaximised);
  const WorkArea work = context.host().monitor_work_area(hwnd).value_or(WorkArea());
  const Rect area{work.left, work.top, work.width, work.height};
  return grow(context, hwnd, rect_normalize(main_record(fusion)["rect"]), area, [&](const Rect& wanted) {
    const Json state = Json::object({{"hwnd", hwnd},
                                     {"left", wanted.left},
                                     {"top", wanted.top},
                                     {"width", wanted.width},
                                     {"height", wanted.height},
                                     {"reason", kReason}});
    return static_cast<bool>(kelo_do("desktop_set_window_state", state, context.caller(), 20));
  });
}
