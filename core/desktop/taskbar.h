// Fusion's button on the taskbar, which shows the user how far a long task is.
// What becomes of a request changes nothing for the caller.
#pragma once

#include <optional>
#include <string_view>

class HandlerContext;

/// The progress of a long task. `state` is "normal", "error" or "none"; the value runs from 0 to 100.
void taskbar_progress(HandlerContext& context, std::string_view state, std::optional<double> value = {});
/// Clears that progress, and stops any flashing.
void taskbar_clear(HandlerContext& context);
/// The progress of a single verb, or nothing at its end. That of a long task goes first, and stays.
void taskbar_flash(HandlerContext& context, std::optional<double> value);
