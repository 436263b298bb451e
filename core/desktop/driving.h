// Who is in control of Fusion: the badge that its taskbar button wears while the
// program drives it, when it last did so, and the log of every request to bring
// Fusion to the front.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
class KeloAnswer;

/// Whether the desktop agent put the badge on that window.
bool taskbar_badge_on(HandlerContext& context, std::int64_t hwnd);
/// Whether there was a badge and the agent took it off.
bool taskbar_badge_off(HandlerContext& context);
bool driving_badge_shown(HandlerContext& context);

/// Notes that a command that changes windows begins now.
void record_driving_verb(HandlerContext& context);
/// Nothing before the first such command. A second program on this machine drives the same Fusion, so theirs count too.
std::optional<double> last_driving_at(HandlerContext& context);

/// Takes the user's focus, and tells them why in a caption. Only when they asked to watch.
KeloAnswer bring_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason);
/// The refusal of whoever wants that without a reason.
Json foreground_reason_required(std::string_view hint);

/// Appends to "focus-events.jsonl". `outcome` is "foreground" or "refused".
void focus_log_append(const std::filesystem::path& settings_dir, std::string_view verb, std::string_view outcome,
                      std::string_view reason);
