// What an add-in command that timed out really ran into. The bare word "timeout"
// invites callers to restart Fusion and lose hours of work.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The answer in place of the time-out: still working, busy with another command,
/// held up by a dialog (closed when that was safe), hung (and restarted), or the
/// add-in has gone. Never restarts a Fusion that is busy or waits for an answer.
Json addin_command_gate(HandlerContext& context, const std::string& command);

/// The code of such an answer. Two of them have it in `error`, and their sentence in `message`.
const Json& diagnosis_code(const Json& diagnosis);

/// What is answered while a command runs for long: `status` is the add-in's. It may wait for an answer in one of the
/// dialogs.
Json main_thread_busy(const Json& status, const std::vector<Json>& dialogs);
