// Quick questions to the add-in, without side effects on Fusion: does it answer,
// is it busy, does it carry out commands. Their time-outs and counts add up to
// what callers may have to wait.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

bool fusion_is_running(HandlerContext& context);

/// One look at /health that takes a second, or `extra_seconds` more.
bool addin_health_probe(HandlerContext& context, double extra_seconds = 0);
/// That many looks, a second apart; true at the first answer.
bool addin_health_wait(HandlerContext& context, int attempts);
/// The add-in's status, only when it says that it is busy.
std::optional<Json> addin_busy_status(HandlerContext& context);
/// Whether the add-in carries out a command that many times in a row.
bool addin_app_state_streak(HandlerContext& context, int count, double pause_seconds);
bool addin_app_state_quick(HandlerContext& context, int count);

/// The refusal of a command while the add-in is loaded but silent; `evidence` is
/// what `addin_alive_evidence` gave.
Json addin_busy_reply(HandlerContext& context, std::string_view refused_command, const Json& evidence);
/// The refusal while Fusion shows Autodesk's sign-in: until then no add-in loads, and a restart only loses the sign-in.
Json needs_signin_reply(std::string_view refused_command, const std::optional<std::string>& main_title);
