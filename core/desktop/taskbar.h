// Fusion's button on the taskbar, which shows the user how far a long task is.
// What becomes of a request changes nothing for the caller.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

class HandlerContext;

/// `state` is "normal", "error" or "none"; the value runs from 0 to 100.
void taskbar_progress(HandlerContext& context, std::string_view state, std::optional<double> value = {});
/// Shows progress, or clears it and stops any flashing.
void taskbar_flash(HandlerContext& context, bool on, double value = 0);
/// The progress of a single verb, or nothing at its end. That of a long task goes first, and stays.
void taskbar_activity(HandlerContext& context, std::optional<double> value);
