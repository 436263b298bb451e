// Fusion's windows, as the desktop agent lists them, and the one test of whose a
// window is. Whoever reads, clicks or closes a window asks here first: what
// can't be shown to be Fusion's belongs to somebody else.
//
// A window record is the agent's own JSON object and is passed on unchanged:
// hwnd, title, className, rect, owner, kind, image, pid, minimized, visible.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct Rect {
  std::int64_t left = 0, top = 0, width = 0, height = 0;

  /// {"left", "top", "right", "bottom", "width", "height"}
  Json to_json() const;
};

/// A rectangle in any of the agent's forms: [left, top, right, bottom], or an
/// object with left or x, top or y, and width and height or right and bottom.
Rect rect_normalize(const Json& rect);
/// Windows keeps minimised windows far off the screen, as small as their icon.
bool rect_is_minimised(const Rect& rect);

/// The handle; nothing when the record has none that is usable.
std::optional<std::int64_t> window_handle(const Json& window);
std::string window_class(const Json& window);
/// A record that doesn't say counts as visible.
bool window_is_visible(const Json& window);

/// Whether a window is Fusion's: its process is one of `fusion_pids`, or its
/// program is one of Fusion's. A record that names neither counts only when the
/// agent was asked for the windows of those processes.
bool window_belongs_to_fusion(const Json& window, const std::vector<std::uint32_t>& fusion_pids, bool listed_by_pids);

/// Windows of the desktop. `error` is set when the agent gave no list, which is
/// not the same as no windows.
struct WindowList {
  std::vector<Json> windows;
  std::optional<std::string> error;
};

/// What the user sees, other programs' windows too: to look at, never to touch.
WindowList list_desktop_windows(HandlerContext& context);

enum class WindowSearch {
  fusion_processes,  // the windows of the running Fusion
  desktop,           // also those of its launcher, its sign-in and its crash reporter
};

/// Fusion's top-level windows and no others, hidden ones too. Their rectangles are arrays, and "kind", "z" and
/// "minimized" may be missing: who needs those asks for the windows of the desktop.
WindowList list_fusion_windows(HandlerContext& context, WindowSearch search = WindowSearch::fusion_processes);

enum class WindowState {
  open,     // on the screen, and Fusion's
  foreign,  // on the screen, and not known to be Fusion's
  gone,
  unknown,  // the agent doesn't tell
};
WindowState window_state(HandlerContext& context, std::int64_t hwnd);

/// Presses a control of one of Fusion's windows by its name, in the background.
/// Whether the agent says that it landed.
bool click_control(HandlerContext& context, std::int64_t hwnd, std::string_view name, double timeout_seconds = 15);
/// Asks one of Fusion's windows to close, which answers a dialog with Cancel or No.
bool request_close(HandlerContext& context, std::int64_t hwnd, double timeout_seconds = 15);

/// What Fusion shows as an application.
struct FusionWindows {
  std::optional<std::int64_t> main;
  std::vector<Json> windows;
  std::optional<std::string> main_title;
  std::optional<std::string> error;
  std::optional<Json> popup;  // a dialog-sized window over the main window
  bool signing_in = false;
  bool unavailable = false;  // the agent gave no list
};
FusionWindows fusion_windows(HandlerContext& context);
/// The same from a list of the desktop's windows.
FusionWindows fusion_windows_in(const std::vector<Json>& desktop);
/// The main window's record; null when there is none.
Json main_window(const FusionWindows& fusion);
/// Whether a window is titled as those that show a document: "Amp v3* - Autodesk Fusion".
bool fusion_window_titled(const Json& window);

struct QtWindow {
  std::optional<std::int64_t> hwnd;
  std::string title;
  std::string class_name;
  Rect rect;
  std::int64_t pid = 0;  // 0 when the agent doesn't tell
};
/// Fusion's dialogs among its windows: drawn with Qt and not its main window.
std::vector<QtWindow> fusion_qt_windows(const std::vector<Json>& windows);

/// The handle of the first visible window whose title contains the text; nothing
/// when that window has none.
std::optional<std::int64_t> find_visible_window_by_title(const std::vector<Json>& windows, std::string_view text);
