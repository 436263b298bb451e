// Fusion often comes up in a small window, which is grown once in its life. Whatever size the user gives it then stays.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct FusionWindows;

/// Grows Fusion's main window to 92 % of its monitor's work area without activating it, unless it is large already,
/// the user works in it, or its size is theirs. {"sized", "why", ...}
Json size_fusion_window(HandlerContext& context);

/// The same for the janitor, which has the windows at hand and asks the system, not the agent, about the monitor.
/// `fusion` has a main window.
Json size_window_on_sweep(HandlerContext& context, const FusionWindows& fusion);
