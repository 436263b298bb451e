#include "core/lifecycle/window_size.h"

#include <algorithm>

#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"

namespace {

constexpr double kWantedShare = 0.92;
constexpr double kLargeEnoughShare = 0.6;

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

}  // namespace

Json size_fusion_window(HandlerContext& context) {
  if (!kelo_client_from_env()) return not_sized("no kelo loopback");
  const FusionWindows fusion = fusion_windows(context);
  if (!fusion.main) return not_sized("no fusion window");
  const Json record = main_record(fusion);
  if (record["maximized"].is_true() || record["state"] == Json("maximized"))
    return not_sized("already maximized (user's choice)");
  const KeloAnswer display = kelo_post("display", Json::object(), context.caller(), 10);
  if (!display) return not_sized("display query failed");

  const Rect window = rect_normalize(record["rect"]);
  const Json monitor = monitor_of(window, display.value()["monitors"]);
  const Rect area = rect_normalize(monitor["workArea"].is_object() ? monitor["workArea"] : monitor["bounds"]);
  if (area.width <= 0 || area.height <= 0) return not_sized("GetMonitorInfo failed");
  if (static_cast<double>(window.width * window.height) >=
      kLargeEnoughShare * static_cast<double>(area.width) * static_cast<double>(area.height))
    return Json::object(
        {{"sized", false}, {"why", "already large enough"}, {"current", size_of(window)}, {"workArea", size_of(area)}});

  const Rect wanted = centred_in(area);
  const Json bounds = Json::object({{"hwnd", *fusion.main},
                                    {"x", wanted.left},
                                    {"y", wanted.top},
                                    {"w", wanted.width},
                                    {"h", wanted.height},
                                    {"restore", false}});
  const bool moved{kelo_do("desktop_set_window_bounds", bounds, context.caller(), 10)};
  return Json::object({{"sized", moved},
                       {"from", size_of(window)},
                       {"to", size_of(wanted)},
                       {"workArea", size_of(area)},
                       {"hwnd", *fusion.main},
                       {"why", "grew to 92% of the work area without activating it"}});
}
