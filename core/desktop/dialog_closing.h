// Closing Fusion's dialogs without taking the focus and without ever answering
// Yes: by Cancel, by No, or by the window's own close request.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct ClosingOutcome {
  bool closed = false;
  std::string how;  // "Cancel button", "WM_CLOSE", "already gone", or why it is still there
};

/// Closes one dialog of Fusion, of the user's only with `users_too`, and waits until it has gone.
ClosingOutcome close_dialog(HandlerContext& context, std::int64_t hwnd, bool users_too = false);
/// Waits about 4 seconds; true only when the window was seen gone.
bool wait_window_gone(HandlerContext& context, std::int64_t hwnd);

/// The visible native dialogs (Open, Save) among Fusion's windows.
std::vector<Json> list_win32_dialogs(const std::vector<Json>& fusion_windows);

/// Closes every dialog that is safe to close and not the user's, or only those of args.categories;
/// the answer of fusion_dismiss_blocking_dialogs.
Json dismiss_blocking_dialogs(const Json& args, HandlerContext& context);
