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

/// Looks at the add-in's /health that many times, a second apart; true at the first answer.
bool addin_health_wait(HandlerContext& context, int attempts);
/// The add-in's status, only when it says that it is busy.
std::optional<Json> addin_busy_status(HandlerContext& context);
/// Whether the add-in carries out a command, which its server may not although it answers.
bool addin_app_state_quick(HandlerContext& context);
/// Whether it does so that many times in a row.
bool addin_app_state_streak(HandlerContext& context, int times, double pause_seconds);

/// The refusal of a command while the add-in is loaded but silent; `evidence` is
/// what `addin_alive_evidence` gave.
Json addin_busy_reply(HandlerContext& context, std::string_view refused_command, const Json& evidence);
/// The refusal while Fusion shows Autodesk's sign-in: until then no add-in loads, and a restart only loses the sign-in.
Json needs_signin_reply(std::string_view refused_command, const std::optional<std::string>& main_title);
