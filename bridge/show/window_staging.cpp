#include "bridge/show/window_staging.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "bridge/show/tour_snapshots.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kRemoteDesktopViewers[] = {"rustdesk", "remote desktop", "anydesk", "teamviewer",
                                                      "vnc",      "parsec"};
constexpr double kShareOfScreen = 0.95;
constexpr const char* kPlacingReason = "Fusion tour: place Fusion at 95% of the screen, centred";

Json ask_for_windows(HandlerContext& context) {
  return kelo_call(context.caller(), "desktop_list_windows", Json::object(), 20);
}

/// Asks the agent to change a window; `how` are the arguments after its handle.
Json change_window(HandlerContext& context, std::string_view tool, std::int64_t hwnd,
                   std::initializer_list<Json::Member> how) {
  return kelo_call(context.caller(), tool, Json::object({{"hwnd", hwnd}}).merge(Json::object(how)), 8);
}

bool is_ordinary(const Json& window) { return window["kind"] == Json("normal"); }

bool is_fusions(HandlerContext& context, const Json& window) {
  return window_belongs_to_fusion(window, context.host().fusion_pids(), false);
}

/// The record with that handle, of a window or of its saved bounds; null when there is none.
Json record_of(const std::vector<Json>& records, std::int64_t hwnd) {
  const auto found = std::ranges::find(records, std::optional(hwnd), window_handle);
  return found == records.end() ? Json() : *found;
}

/// Where the user had the windows that a show moved: {hwnd, title, x, y, w, h, maximized, minimized?, placed}
/// each, and to where it moved them. The restore file mirrors the list, for a process that ends in the middle of a
/// show.
class SavedWindows {
 public:
  bool has(std::int64_t hwnd) const {
    const std::lock_guard lock(mutex_);
    return !record_of(saved_, hwnd).is_null();
  }
  void add(Json bounds, const fs::path& file) {
    const std::lock_guard lock(mutex_);
    saved_.push_back(std::move(bounds));
    (void)write_file(file, json_text(saved_));  // without the file, the list still serves this process
  }
  std::vector<Json> all(const fs::path& file) const {
    const std::lock_guard lock(mutex_);
    return saved_.empty() ? read_json_file(file).value_or(Json()).items() : saved_;
  }
  void forget(const fs::path& file) {
    const std::lock_guard lock(mutex_);
    saved_.clear();
    remove_entry(file);
  }

 private:
  mutable std::mutex mutex_;
  std::vector<Json> saved_;
};

SavedWindows& saved_windows() {
  static auto* saved = new SavedWindows;  // never destroyed: a tour's threads may outlive main()
  return *saved;
}

/// Only the first time: later the window is where a show put it.
void remember_bounds(HandlerContext& context, const MainWindow& main, const Rect& placed) {
  if (saved_windows().has(main.hwnd)) return;
  Json window = record_of(desktop_windows(context), main.hwnd);
  // A minimised window is reported as a stub far off the screen.
  const bool minimized = window["minimized"].is_true();
  if (minimized) {
    change_window(context, "desktop_set_window_state", main.hwnd, {{"state", "restore"}, {"reason", kPlacingReason}});
    window = record_of(desktop_windows(context), main.hwnd);
  }
  if (window.is_null() || window["minimized"].is_true()) return;

  const Json& rect = window["rect"];
  Json bounds = Json::object({{"hwnd", main.hwnd},
                              {"title", main.title},
                              {"x", rect["left"]},
                              {"y", rect["top"]},
                              {"w", rect["width"]},
                              {"h", rect["height"]},
                              {"maximized", window["maximized"]},
                              {"placed", placed.to_json()}});
  if (minimized) bounds.set("minimized", true);
  saved_windows().add(std::move(bounds), window_bounds_path(context.settings_dir()));
}

/// Then it is where the user wants it.
bool was_moved_since(const Json& window, const Json& bounds) {
  constexpr std::int64_t kBorders = 20;  // invisible ones, which may count or not
  const Json &placed = bounds["placed"], now = rect_normalize(window["rect"]).to_json();
  if (placed.is_null() || window["minimized"].is_true()) return false;
  return std::ranges::any_of(placed.members(), [&](const Json::Member& side) {
    return std::abs(now[side.first].as_int() - side.second.as_int()) > kBorders;
  });
}

void put_back(HandlerContext& context, const Json& bounds, std::string_view when) {
  const std::int64_t hwnd = bounds["hwnd"].as_int();
  const std::string reason = fill("Fusion tour {}: restore Fusion to where the user had it", {when});
  change_window(context, "desktop_set_window_bounds", hwnd,
                {{"x", bounds["x"]}, {"y", bounds["y"]}, {"w", bounds["w"]}, {"h", bounds["h"]}, {"reason", reason}});
  if (bounds["maximized"].is_true()) change_window(context, "desktop_set_window_state", hwnd, {{"state", "maximize"}});
  if (bounds["minimized"].is_true()) change_window(context, "desktop_set_window_state", hwnd, {{"state", "minimize"}});
}

/// The work area of the primary monitor, else of the first; nothing when the agent lists none.
std::optional<Rect> stage_area(HandlerContext& context) {
  const Json args = Json::object({{"reason", "Fusion tour: measure the screen to place Fusion on it"}});
  const Json::Array monitors = listed_in(kelo_call(context.caller(), "desktop_list_monitors", args, 6), "monitors");
  if (monitors.empty()) return std::nullopt;
  const auto primary = std::ranges::find_if(monitors, [](const Json& one) { return one["primary"].is_true(); });
  const Json& monitor = primary == monitors.end() ? monitors.front() : *primary;
  return rect_normalize(monitor["workArea"].is_object() ? monitor["workArea"] : monitor["bounds"]);
}

Rect centred_in(const Rect& area) {
  const auto width = static_cast<std::int64_t>(static_cast<double>(area.width) * kShareOfScreen);
  const auto height = static_cast<std::int64_t>(static_cast<double>(area.height) * kShareOfScreen);
  return {area.left + (area.width - width) / 2, area.top + (area.height - height) / 2, width, height};
}

/// Whether the window then is in front.
bool raise_window(HandlerContext& context, std::int64_t hwnd, const std::string& reason) {
  change_window(context, "desktop_bring_to_front", hwnd, {{"reason", reason}});
  for (int look = 0; look < 6; ++look) {
    sleep_secs(0.25);
    if (fusion_is_front(context, hwnd)) return true;
  }
  return false;
}

}  // namespace

std::vector<Json> desktop_windows(HandlerContext& context) { return listed_in(ask_for_windows(context), "windows"); }

std::optional<Json> top_window(HandlerContext& context) {
  std::vector<Json> windows = desktop_windows(context);
  std::erase_if(windows, [](const Json& window) {
    return !window["z"].is_number() || !is_ordinary(window) || window["title"].as_text().empty();
  });
  if (windows.empty()) return std::nullopt;
  return *std::ranges::min_element(windows, {}, [](const Json& window) { return window["z"].as_int(99); });
}

bool fusion_is_front(HandlerContext& context, std::int64_t hwnd) {
  const std::optional<Json> top = top_window(context);
  return top && window_handle(*top) == hwnd;
}

bool is_remote_desktop_title(std::string_view title) {
  const std::string lowered = lower(title);
  return std::ranges::any_of(kRemoteDesktopViewers, [&](std::string_view name) { return contains(lowered, name); });
}

std::optional<MainWindow> find_fusion_window(HandlerContext& context) {
  for (const Json& window : desktop_windows(context)) {
    const std::string& title = window["title"].as_text();
    if (!contains(title, "Autodesk Fusion") || !is_ordinary(window) || !is_fusions(context, window)) continue;
    const std::optional<std::int64_t> hwnd = window_handle(window);
    return hwnd ? std::optional(MainWindow{*hwnd, title}) : std::nullopt;
  }
  return std::nullopt;
}

Json place_fusion_window(HandlerContext& context, const MainWindow& window) {
  const std::optional<Rect> area = stage_area(context);
  if (!area) return Json::object({{"placed", false}, {"why", "no monitor bounds"}});
  if (area->width == 0 || area->height == 0) return Json::object({{"placed", false}, {"why", "empty work area"}});

  const Rect to = centred_in(*area);
  remember_bounds(context, window, to);
  const Json answer =
      change_window(context, "desktop_set_window_bounds", window.hwnd,
                    {{"x", to.left}, {"y", to.top}, {"w", to.width}, {"h", to.height}, {"reason", kPlacingReason}});
  const Json problem = kelo_problem(answer);
  return Json::object({{"placed", answer["success"].is_true() && problem.is_null()},
                       {"x", to.left},
                       {"y", to.top},
                       {"w", to.width},
                       {"h", to.height},
                       {"error", problem}});
}

bool bring_fusion_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason) {
  if (raise_window(context, hwnd, fill("Fusion tour: {}, once", {reason}))) return true;

  const Json top = top_window(context).value_or(Json());
  const std::optional<std::int64_t> in_the_way = window_handle(top);
  if (in_the_way == hwnd) return true;  // it came up after the last look
  // The user may be watching through that viewer.
  if (!in_the_way || is_remote_desktop_title(top["title"].as_text())) return false;
  change_window(context, "desktop_set_window_state", *in_the_way,
                {{"state", "bottom"},
                 {"reason", fill("Fusion tour: {}; the window in front steps behind Fusion once", {reason})}});
  sleep_secs(0.4);
  return raise_window(context, hwnd, fill("Fusion tour: {}, after lowering the window in front", {reason}));
}

int restore_fusion_windows(HandlerContext& context, std::string_view when) {
  const fs::path file = window_bounds_path(context.settings_dir());
  const std::vector<Json> saved = saved_windows().all(file);
  const Json listed = json_find_key(ask_for_windows(context), "windows").value_or(Json());
  // Unknown is not gone: the bounds stay for a time when the agent answers.
  if (!listed.is_array() && !saved.empty()) return 0;

  int restored = 0;
  for (const Json& bounds : saved) {
    // A handle from an earlier process may be another program's by now.
    const Json window = record_of(listed.items(), bounds["hwnd"].as_int());
    if (!is_fusions(context, window) || bounds["w"].as_int() <= 0 || was_moved_since(window, bounds)) continue;
    put_back(context, bounds, when);
    ++restored;
  }
  saved_windows().forget(file);
  return restored;
}

fs::path window_bounds_path(const fs::path& settings_dir) {
  return tours_dir(settings_dir) / "window-bounds-to-restore.json";
}
