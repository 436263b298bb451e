// An add-in command with all that stands around it. `context.addin(...)` is `gated_addin_call`.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The whole call: gates before, the post, a diagnosis when it timed out, a
/// note when the add-in is too old for the command.
Json addin_call(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds);
/// What verbs use: the same between the gates, with the time that the command may take.
Json gated_addin_call(HandlerContext& context, std::string_view command, const Json& args);
