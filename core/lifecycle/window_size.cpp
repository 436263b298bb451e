#include "core/lifecycle/window_size.h"

#include <functional>
#include <string>

#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"

namespace {

constexpr std::int64_t kWantedPercent = 92;
constexpr double kLargeEnoughShare = 0.6;
constexpr const char* kRecords = "fusionWindowSize";
constexpr std::size_t kMostRecords = 4;
constexpr std::int64_t kMostTries = 6;
constexpr double kAtWorkSeconds = 60;
constexpr const char* kReason =
    "Fusion's window was small enough to squint at; grown to {}% of the work area without activating it";

Json not_sized(const char* why) { return Json::object({{"sized", false}, {"why", why}}); }

Json size_of(const Rect& rect) { return Json::array({rect.width, rect.height}); }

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
  rect.width = area.width * kWantedPercent / 100;
  rect.height = area.height * kWantedPercent / 100;
  rect.left = area.left + (area.width - rect.width) / 2;
  rect.top = area.top + (area.height - rect.height) / 2;
  return rect;
}

/// The window as it was when it was first seen, {"window", "size", "tries"}; kept, since it may outlive the program.
class SizeRecord {
 public:
  SizeRecord(HandlerContext& context, const Json& window) : context_(context) {
    const Json id = Json::array({window["hwnd"], window["pid"]});
    for (const Json& known : all())
      if (known["window"] == id) record_ = known;
    if (!record_.is_null()) return;
    record_ = Json::object({{"window", id}, {"size", size_of(rect_normalize(window["rect"]))}, {"tries", 0}});
    keep();
  }

  void note_try() { set_tries(record_["tries"].as_int() + 1); }
  /// From now on the window is left alone.
  void settle() { set_tries(kMostTries); }
  bool is_settled() const { return record_["tries"].as_int() >= kMostTries; }
  bool has_size(const Rect& window) const { return record_["size"] == size_of(window); }

 private:
  Json::Array all() const { return prefs_get(context_.settings_dir(), kRecords).value_or(Json()).items(); }
  void set_tries(std::int64_t tries) {
    record_.set("tries", tries);
    keep();
  }
  /// Without it, the window counts as new once more.
  void keep() {
    Json::Array records = all();  // a second Fusion has a main window, too
    std::erase_if(records, [&](const Json& other) { return other["window"] == record_["window"]; });
    records.push_back(record_);
    if (records.size() > kMostRecords) records.erase(records.begin());
    (void)prefs_set(context_.settings_dir(), kRecords, records);
  }

  HandlerContext& context_;
  Json record_;
};

/// Whoever makes it smaller again has chosen that size.
Json leave_maximised(HandlerContext& context, const Json& window) {
  SizeRecord(context, window).settle();
  return not_sized("already maximized (user's choice)");
}

/// `move` tells whether the window took the rectangle.
Json grow(HandlerContext& context, const Json& main, const Rect& area, const std::function<bool(const Rect&)>& move) {
  const Rect window = rect_normalize(main["rect"]);
  SizeRecord record(context, main);
  if (!record.has_size(window)) record.settle();
  if (record.is_settled()) return not_sized("it was sized before, or its size is the user's choice");
  if (context.host().user_works_in_fusion(kAtWorkSeconds)) return not_sized("the user works in it");
  record.note_try();
  if (area.width <= 0 || area.height <= 0) return not_sized("GetMonitorInfo failed");
  if (static_cast<double>(window.width * window.height) >=
      kLargeEnoughShare * static_cast<double>(area.width) * static_cast<double>(area.height)) {
    record.settle();
    return Json::object(
        {{"sized", false}, {"why", "already large enough"}, {"current", size_of(window)}, {"workArea", size_of(area)}});
  }
  const Rect wanted = centred_in(area);
  const bool sized = move(wanted);
  if (sized) record.settle();
  return Json::object(
      {{"sized", sized},
       {"from", size_of(window)},
       {"to", size_of(wanted)},
       {"workArea", size_of(area)},
       {"hwnd", window_handle(main)},
       {"why", fill("grew to {}% of the work area without activating it", {std::to_string(kWantedPercent)})}});
}

}  // namespace

Json size_fusion_window(HandlerContext& context) {
  if (!kelo_client_from_env()) return not_sized("no kelo loopback");
  const FusionWindows fusion = fusion_windows(context);
  if (!fusion.main) return not_sized("no fusion window");
  const Json main = main_window(fusion);
  if (main["maximized"].is_true() || main["state"] == Json("maximized")) return leave_maximised(context, main);
  const KeloAnswer display = kelo_post("display", Json::object(), context.caller(), 10);
  if (!display) return not_sized("display query failed");

  const Json monitor = monitor_of(rect_normalize(main["rect"]), display.value()["monitors"]);
  const Rect area = rect_normalize(monitor["workArea"].is_object() ? monitor["workArea"] : monitor["bounds"]);
  return grow(context, main, area, [&](const Rect& wanted) {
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
  const Json main = main_window(fusion);
  if (context.host().window_is_maximised(hwnd)) return leave_maximised(context, main);
  const WorkArea work = context.host().monitor_work_area(hwnd).value_or(WorkArea());
  const Rect area{work.left, work.top, work.width, work.height};
  return grow(context, main, area, [&](const Rect& wanted) {
    const Json state = Json::object({{"hwnd", hwnd},
                                     {"left", wanted.left},
                                     {"top", wanted.top},
                                     {"width", wanted.width},
                                     {"height", wanted.height},
                                     {"reason", fill(kReason, {std::to_string(kWantedPercent)})}});
    return static_cast<bool>(kelo_do("desktop_set_window_state", state, context.caller(), 20));
  });
}
