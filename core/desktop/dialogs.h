// Fusion's dialogs: what they say, what they are about, and whether closing one
// is safe. Everything here reads in the background; only an Error dialog that
// has been put on an answer is closed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "core/desktop/windows.h"

class HandlerContext;

/// A dialog of Fusion with its class by the dialog rules.
struct ClassifiedWindow {
  std::optional<std::int64_t> hwnd;
  std::string title;
  std::string category;
  std::string resolution;
  bool matched_on_body = false;  // the title told nothing
  /// Only for dialogs that no rule knows.
  std::optional<bool> closable;
  std::string not_closable_why;
  Rect rect;

  Json to_json() const;
};

/// Fusion's dialogs, classified; none when the agent gives no list.
std::vector<ClassifiedWindow> list_dialogs(HandlerContext& context,
                                           WindowSearch search = WindowSearch::fusion_processes);
/// The same for a list that is already there.
std::vector<ClassifiedWindow> list_dialogs(HandlerContext& context, const std::vector<Json>& fusion_windows);

/// The visible native dialogs (Open, Save) among Fusion's windows.
std::vector<Json> list_win32_dialogs(const std::vector<Json>& fusion_windows);

/// The texts and controls of a window, as UI Automation tells them; none when it can't be read.
std::vector<Json> read_controls(HandlerContext& context, std::int64_t hwnd);
/// The same, at most 20 seconds old.
std::vector<Json> window_controls(HandlerContext& context, std::int64_t hwnd);
bool control_is_button(const Json& control);
/// {"best", "controls"} of a search for a control, wherever the agent put them
/// in its answer, at most 5 levels deep; {} when they aren't there.
Json controls_best_match(const Json& answer, int depth = 0);

/// A background picture of one window: the path of the file.
std::optional<std::string> screenshot_window(HandlerContext& context, std::int64_t hwnd);

/// Puts the dialogs that a verb has raised since it began on its answer, then checks for an Error dialog.
void dialog_report(Json& reply, HandlerContext& context, double began_at);
/// An Error dialog that the verb has raised turns its answer into a failure that carries what the dialog says. It is
/// closed, unless the user is at it.
void check_error_dialog(Json& reply, HandlerContext& context, double began_at);
