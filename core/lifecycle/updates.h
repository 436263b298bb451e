// Updates that Fusion offers through buttons on its own windows. They are taken
// for the user in the background, unless they opted out; what would end Fusion
// waits until nobody uses it.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Why Fusion is in use, such as "driving verb 30s ago"; nothing when it is idle.
std::optional<std::string> why_fusion_is_in_use(HandlerContext& context);

/// {"offered", "button"?, "hwnd"?, "detail"?, "complete"?}. The search is not complete when Fusion's windows
/// can't be seen. A bounded one gives up after 25 seconds, and then isn't either.
Json check_fusion_update(HandlerContext& context, bool bounded);

/// Takes an offered update. {"success", "offered", "autoUpdateEnabled", "applied", "why", ...}
Json handle_apply_fusion_update(HandlerContext& context);
