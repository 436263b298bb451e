// After an automated launch Fusion often comes up in a small window.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Grows Fusion's main window to 92 % of its monitor's work area without
/// activating it, unless it is large already or the user maximised it.
/// {"sized", "why", ...}
Json size_fusion_window(HandlerContext& context);
