#include "bridge/opening/import_dialogs.h"

#include <algorithm>
#include <atomic>

#include "bridge/common/refusal.h"
#include "core/background.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/fusion_options.h"
#include "core/desktop/windows.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kAgentSeconds = 10;
constexpr int kLateLooks = 200;
constexpr double kBetweenLateLooks = 3, kQuietAfterClose = 30;

std::atomic<unsigned> latest_import{0};

bool has_file_name_box(HandlerContext& context, std::int64_t hwnd) {
  return std::ranges::any_of(read_controls(context, hwnd),
                             [](const Json& control) { return control["automationId"] == Json(kFileNameBox); });
}

/// Fusion's graphics have failed, or it is about to end.
bool is_crash_dialog(const Json& dialog) {
  const std::string text = lower(text_member(dialog, "title") + " " + text_member(dialog, "text"));
  const std::string category = text_member(dialog, "category");
  return category == "fusion_gpu_device_lost" || category == "fusion_unexpected_condition" || contains(text, "d3d12") ||
         contains(text, "unexpected condition");
}

void watch_for_late_dialogs(HandlerContext& context, const std::string& wanted_file, unsigned number) {
  int closed = 0;
  double closed_at = 0;
  for (int look = 0; look < kLateLooks; ++look) {
    sleep_secs(kBetweenLateLooks);
    if (latest_import != number) return;
    const std::optional<std::int64_t> dialog = find_open_dialog(context);
    if (latest_import != number) return;  // the dialog may be the next import's
    if (dialog && close_dialog(context, *dialog).closed) {
      ++closed;
      closed_at = now_secs();
    }
    if (!dialog && closed > 0 && now_secs() - closed_at > kQuietAfterClose) break;
  }
  if (closed > 0)
    ledger_append(context.settings_dir(), "eagle_import_late_dialog_closed",
                  Json::object({{"wanted", wanted_file}, {"closed", closed}}));
}

}  // namespace

std::optional<std::int64_t> find_open_dialog(HandlerContext& context, std::optional<std::string>* problem) {
  const WindowList fusion = list_fusion_windows(context);
  if (fusion.error && problem) *problem = "desktop_list_windows: " + *fusion.error;
  for (const Json& window : fusion.windows)
    if (window_is_visible(window) && is_open_dialog_title(window["title"].as_text())) return window_handle(window);
  for (const Json& dialog : list_win32_dialogs(fusion.windows))
    if (const auto hwnd = window_handle(dialog); hwnd && has_file_name_box(context, *hwnd)) return hwnd;
  return std::nullopt;
}

bool is_open_dialog_title(std::string_view title) { return ascii_iequals(trim(title), "open"); }
bool is_main_window_title(std::string_view title) { return contains(title, "Autodesk Fusion"); }

void restore_minimized_to_bottom(HandlerContext& context, bool (*has_title)(std::string_view title)) {
  const std::vector<std::uint32_t> pids = context.host().fusion_pids();
  for (const Json& window : list_desktop_windows(context).windows) {
    if (!window["minimized"].is_true() || !has_title(window["title"].as_text())) continue;
    if (!window_belongs_to_fusion(window, pids, false)) continue;
    for (const char* state : {"restore", "bottom"})
      kelo_post("desktop_set_window_state", Json::object({{"hwnd", window["hwnd"]}, {"state", state}}),
                context.caller(), kAgentSeconds);
  }
}

void stop_on_crash_dialog(HandlerContext& context, const std::string& phase, const Json& imported,
                          std::optional<std::int64_t> open_dialog) {
  const std::vector<Json> dialogs = detect_blocking_dialogs(context);
  const auto crash = std::ranges::find_if(dialogs, is_crash_dialog);
  if (crash == dialogs.end()) return;

  if (open_dialog) close_dialog(context, *open_dialog);
  ledger_append(context.settings_dir(), "eagle_import_crash_dialog",
                Json::object({{"stage", phase}, {"dialog", *crash}}));
  const bool graphics = text_member(*crash, "category") == "fusion_gpu_device_lost";
  const Json reply = failure(
      graphics ? "fusion_graphics_error" : "blocked_by_dialog",
      fill("Fusion raised '{}' during the import ({}); the import cannot finish, so the bridge stopped and cancelled "
           "its Open dialog.",
           {text_member(*crash, "title", "a crash dialog"), phase}),
      text_member(*crash, "resolution") +
          " Save the open documents, restart Fusion (fusion_restart_for_addin {save:true}), then run the import again.",
      {{"stage", phase},
       {"imported", imported},
       {"dialogs", Json::array({*crash})},
       {"openDialogCancelled", open_dialog.has_value()}});
  throw Refusal{add_display_warning(context.host(), reply)};
}

unsigned begin_import() { return ++latest_import; }

void close_late_dialogs(HandlerContext& context, const std::string& wanted_file, unsigned number) {
  in_background("watch for late dialogs",
                [own = HandlerContext(context.program_pointer(), context.caller()), wanted_file, number]() mutable {
                  watch_for_late_dialogs(own, wanted_file, number);
                });
}
