// What Fusion's own option files tell: the user's modeling orientation, and a display that Fusion can't bear.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class OsHost;

/// "yup" or "zup", from the user's options; nothing when they don't tell.
std::optional<std::string> modeling_orientation(OsHost& host, const std::string& user_id);

/// What Fusion noted at its last launch about a USB display adapter, with which
/// its electronics side can crash; nothing when there is none.
std::optional<Json> display_adapter_warning(OsHost& host);
/// Puts the warning on an answer, in front of its hint.
Json add_display_warning(OsHost& host, Json reply);
