// Fusion's main window during a show: found, sized for an audience, put in
// front, and afterwards back where the user had it.
//
// Nothing here fails: an agent that doesn't answer lists no windows.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The agent's records, in its order.
std::vector<Json> desktop_windows(HandlerContext& context);
/// The ordinary, titled window nearest the top.
std::optional<Json> top_window(HandlerContext& context);
bool fusion_is_front(HandlerContext& context, std::int64_t hwnd);
bool is_remote_desktop_title(std::string_view title);

struct MainWindow {
  std::int64_t hwnd = 0;
  std::string title;
};
/// Another program's window with Fusion's name in its title is passed over.
std::optional<MainWindow> find_fusion_window(HandlerContext& context);

/// Centres the window on 95% of the primary monitor's work area, after noting where it was.
/// {placed, x, y, w, h, error}, or {placed: false, why} when there is no place to compute.
Json place_fusion_window(HandlerContext& context, const MainWindow& window);
/// Whether it ended in front. A window that stays in the way is sent behind it
/// once, unless that is a remote-desktop viewer. `reason` is for the desktop agent's log.
bool bring_fusion_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason);
/// Puts back every window that was placed, also by an earlier process; how many were asked to go back. `when` is a word
/// for the desktop agent's log, such as "end".
int restore_fusion_windows(HandlerContext& context, std::string_view when);

/// Where the windows' earlier bounds outlive this process.
std::filesystem::path window_bounds_path(const std::filesystem::path& settings_dir);
