/*
 * Posts progress and flash changes for the main window's taskbar button to the agent, and uses the
 * shared flag task_on_taskbar to let a long task's progress take precedence over that of a single
 * verb.
 */
#include "core/desktop/taskbar.h"

#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/windows.h"

namespace {

/// Sends one change of the button's looks, when Fusion has a main window.
void change_button(HandlerContext& context, std::string_view what, const Json& value) {
  const std::optional<std::int64_t> main = fusion_windows(context).main;
  if (main)
    kelo_post("desktop_taskbar", Json::object({{"hwnd", *main}, {std::string(what), value}}), context.caller(), 15);
}

void show_progress(HandlerContext& context, std::string_view state, std::optional<double> value) {
  Json progress = Json::object({{"state", state}});
  if (value) progress.set("value", *value);
  change_button(context, "progress", progress);
}

}  // namespace

void taskbar_progress(HandlerContext& context, std::string_view state, std::optional<double> value) {
  // Set whether or not a main window is found. "error" counts as shown too, so taskbar_flash is
  // held back until the state becomes "none".
  context.program().desktop->task_on_taskbar = state != "none";
  show_progress(context, state, value);
}

void taskbar_flash(HandlerContext& context, std::optional<double> value) {
  if (!context.program().desktop->task_on_taskbar) show_progress(context, value ? "normal" : "none", value);
}

void taskbar_clear(HandlerContext& context) {
  taskbar_progress(context, "none");
  change_button(context, "flash", "stop");
}
