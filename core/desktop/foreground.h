// Bringing Fusion to the front, and the log of what callers asked for. Tours raise windows themselves.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
class KeloAnswer;

/// Takes the user's focus, and tells them why in a caption. Only when they asked to watch.
KeloAnswer bring_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason);
/// The refusal of whoever wants that without a reason.
Json foreground_reason_required(std::string_view hint);

/// Appends to "focus-events.jsonl". `outcome` is "foreground" or "refused".
void focus_log_append(const std::filesystem::path& settings_dir, std::string_view verb, std::string_view outcome,
                      std::string_view reason);
