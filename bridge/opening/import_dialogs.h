// Fusion's Open dialogs while it imports EAGLE files: finding them, and getting rid of
// those that nobody waits for any more. Only windows of Fusion are looked at, so another
// program's Open dialog is safe; nothing here brings a window to the front.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The automationId of the box for the file's name in every Open dialog of Windows.
inline constexpr const char* kFileNameBox = "1148";

/// Nothing when Fusion shows none. `problem` is set whenever the windows can't be listed.
std::optional<std::int64_t> find_open_dialog(HandlerContext& context, std::optional<std::string>* problem = nullptr);

/// Fusion's minimised windows with such a title return to the bottom of the desktop.
void restore_minimized_to_bottom(HandlerContext& context, bool (*has_title)(std::string_view title));
bool is_open_dialog_title(std::string_view title);
bool is_main_window_title(std::string_view title);

/// Ends the import with its reply when Fusion shows a dialog after which no import comes to
/// an end. `open_dialog` is cancelled then.
void stop_on_crash_dialog(HandlerContext& context, const std::string& phase, const Json& imported,
                          std::optional<std::int64_t> open_dialog = std::nullopt);

/// Every import has a number, and the latest one owns the Open dialogs.
unsigned begin_import();

/// For ten minutes, closes the Open dialog that import `number` gave up waiting for. Ends
/// when another import begins.
void close_late_dialogs(HandlerContext& context, const std::string& wanted_file, unsigned number);
