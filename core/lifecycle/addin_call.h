// An add-in command with all that stands around it. `context.addin(...)` is `addin_call_compat`.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The whole call: gates before, the post, a diagnosis when it timed out, a
/// note when the add-in is too old for the command.
Json addin_call(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds);
/// What verbs use: the command's own time-out and fallbacks for older add-ins.
Json addin_call_compat(HandlerContext& context, std::string_view command, const Json& args);
