// The gate before every add-in command: can it run now? What may be healed
// without asking is healed on the way: a closed Fusion is started, a hung one
// restarted, a dialog that needs no decision closed.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Nothing when the command may run, else the answer in its place. Takes a
/// minute when Fusion has to be started; args.noAutoStart true refuses instead.
std::optional<Json> addin_preflight_gate(HandlerContext& context, const std::string& command, const Json& args);

/// The answer about a Fusion that runs without its add-in: it is restarted where that disturbs nobody, else the user is
/// asked.
Json answer_without_addin(HandlerContext& context);
