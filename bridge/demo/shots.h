// The pictures of Fusion that a demo collects.
#pragma once

#include <optional>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// {"title", "label", "path"}
Json demo_shot(std::string_view label, std::string_view path);
/// Fusion's window as it is now; nothing when no picture was saved.
std::optional<Json> demo_capture_view(HandlerContext& context, std::string_view label);
