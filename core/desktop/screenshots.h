// Pictures of Fusion's windows. The desktop agent takes them in the background
// and keeps the files; the program passes on their paths and sizes.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Captures args.hwnd, else args.dialogHwnd, else Fusion's main window; the
/// answer of fusion_screenshot_fusion.
Json screenshot_fusion(const Json& args, HandlerContext& context);
inline Json screenshot_fusion(HandlerContext& context) { return screenshot_fusion(Json::object(), context); }

/// Waits until Fusion's windows have settled, then captures the main window and
/// each dialog: {"screenshots", "error"?, "message", "dialogBlocking"?}. The last
/// key is there, and true, when the add-in carries out no command.
Json screenshot_with_dialogs(HandlerContext& context, double settle_seconds);

/// Gathers the paths of image files anywhere in an answer under `screenshots`,
/// and puts the first under `fullPath`, where callers look for it.
void screenshot_list(Json& reply);
