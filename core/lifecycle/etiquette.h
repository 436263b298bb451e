// Good manners around add-in commands that open or change windows. Before one,
// the taskbar shows that an agent drives Fusion; after it, the prompts that it
// left behind are answered, and the caller learns what happened around it.
#pragma once

#include <functional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Sends the command with `send`. Arguments that it reads itself: foreground and
/// foregroundReason, when the user asks to watch; capture, captureMaxWidth,
/// captureTimeoutSeconds and capturePaintDelay, for a picture of what was shown.
Json addin_call_etiquette(HandlerContext& context, const std::string& command, const Json& args,
                          const std::function<Json()>& send);
