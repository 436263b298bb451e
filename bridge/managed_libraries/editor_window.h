// Fusion's library editor, worked from outside. What Fusion's API can't do, such as
// managed libraries, is done as the user would: by clicks on its ribbon and its dialogs.
// Only Fusion's own windows are looked at and clicked.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/common/refusal.h"
#include "core/base/json.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"

class HandlerContext;

using WindowHandles = std::vector<std::int64_t>;
/// Those of Fusion's dialogs that are on the screen now.
WindowHandles shown_dialogs(HandlerContext& context);

/// These verbs know their dialogs by English texts. When one has failed, the dialogs that it raised and couldn't read
/// are closed, and the answer names Fusion's language.
Json close_unread_dialogs(Json reply, const WindowHandles& before, HandlerContext& context);

/// A row's handler for verbs that click here. One at a time: two would answer each other's dialogs.
template <VerbHandler verb>
Json drives_editor(const Json& args, HandlerContext& context) {
  const EditorTurn turn;
  note_dialogs(context, list_fusion_windows(context));  // what is there already isn't this verb's
  const WorkInFusion work(context);
  const WindowHandles before = shown_dialogs(context);
  return close_unread_dialogs(refuses<verb>(args, context), before, context);
}

/// What a tool of the desktop agent answers; {} when it fails.
Json managed_kelo_call(HandlerContext& context, std::string_view tool, const Json& args, double timeout_seconds);

struct FusionMainWindow {
  std::int64_t hwnd = 0;
  Json rect;             // {"left", "top", "width", "height"}, as the agent gives it
  double dpi_scale = 1;  // 1.5 at 144 DPI
};
/// Shows it first when it is minimised: nothing in it could be clicked.
std::optional<FusionMainWindow> fusion_main_window(HandlerContext& context);

/// Whether the agent made the click of that tool.
bool managed_click(HandlerContext& context, std::string_view tool, const Json& args);

/// Waits for a dialog whose title contains the text, in any letter case, and answers it
/// as the agent lists it.
std::optional<Json> window_by_title(HandlerContext& context, std::string_view text, double timeout_seconds,
                                    const WindowHandles& ignored = {});
/// Waits until there is none. False as well when the agent doesn't tell.
bool wait_window_gone(HandlerContext& context, std::string_view text, double timeout_seconds,
                      const WindowHandles& ignored = {});

/// Whether the agent pressed the control of that name.
bool click_button(HandlerContext& context, const Json& dialog, std::string_view name, std::string_view reason,
                  double timeout_seconds = 30);
void managed_click_cancel(HandlerContext& context, const Json& dialog, std::string_view reason);

enum class RibbonPoint {
  manage_tab,
  group,      // the managed-library commands
  group_alt,  // the same, where other versions of Fusion have them
  open_icon,
};
/// Clicks the ribbon of the library editor: {"step", "at", "scale"}.
Json click_ui_point(HandlerContext& context, const FusionMainWindow& window, RibbonPoint point,
                    std::string_view reason);

/// Clicks in the row of buttons of a dialog that UI Automation can't look into, at that
/// part of its width. False when the dialog's size is unknown.
bool click_in_rect(HandlerContext& context, const Json& dialog, double width_fraction, std::string_view reason);

// Failures that Fusion only draws into its canvas: {"at", "text"}, oldest first.
std::vector<Json> recent_alerts(HandlerContext& context, double seconds);
/// When Fusion raised its last alert of the past hour; empty when it raised none.
std::string last_alert_at(HandlerContext& context);
/// Those after that moment.
std::vector<Json> managed_alerts_after(HandlerContext& context, std::string_view at);
