// Who is in control of Fusion: the badge that its taskbar button wears while the program drives it, and when it last
// did so.
#pragma once

#include <cstdint>
#include <optional>

class HandlerContext;

/// Whether the desktop agent put the badge on that window.
bool taskbar_badge_on(HandlerContext& context, std::int64_t hwnd);
/// Whether there was a badge and the agent took it off.
bool taskbar_badge_off(HandlerContext& context);
bool driving_badge_shown(HandlerContext& context);

/// Notes that a command that changes windows begins now.
void record_driving_verb(HandlerContext& context);
/// Nothing before the first such command. A second program on this machine drives the same Fusion, so theirs count too.
std::optional<double> last_driving_at(HandlerContext& context);
