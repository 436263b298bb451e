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

/// Closes every dialog that is safe to close and not the user's, or only those of args.categories;
/// the answer of fusion_dismiss_blocking_dialogs.
Json dismiss_blocking_dialogs(const Json& args, HandlerContext& context);

/// Closes all that hold Fusion up, as Cancel does, the user's too: for whoever was asked to end Fusion, which copies
/// nothing behind a dialog. Some may not close.
void cancel_blocking_dialogs(HandlerContext& context);

struct DialogExpiry {
  std::vector<Json> tried;  // one object for each step
  std::vector<Json> left;   // the dialogs that are open afterwards
};

/// Of those that hold Fusion up, answers the dialogs that a rule knows and closes the others where that is safe, never
/// with an answer that saves or discards, and none of the user's.
DialogExpiry expire_blocking_dialogs(HandlerContext& context, const std::vector<Json>& dialogs);
