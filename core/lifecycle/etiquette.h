// What is done around an add-in command that opens or changes windows, for the person who sits there. Before it, the
// taskbar shows that an agent drives Fusion; after it, the prompts that it left behind are answered, and the caller
// learns what happened meanwhile. Fusion comes to the front only when the user asked to watch.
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
