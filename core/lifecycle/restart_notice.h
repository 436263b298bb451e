// Fusion runs without the add-in, and only a restart will load it: whether the
// program may restart Fusion by itself, and asking the user when it may not.
#pragma once

#include "core/base/json.h"
#include "core/context.h"

/// {"autoRestart", "userMessage", "openDocuments", "userUnsaved", ...}; `addin` is
/// asked what is open. When the program may not decide, the user is asked, at most
/// once in 15 minutes, unless args.fireToast is false. args.userDecides true is for
/// a caller that won't restart by itself, though it may.
Json addin_restart_info(HandlerContext& context, const Json& args, const AddinCall& addin);

/// When the program starts: the buttons of notices that still stand go on doing what they say.
void await_restart_choices(HandlerContext& context);

/// Whether he works in the Fusion that runs without the add-in, or a notice asks him about it, so that nobody else
/// restarts it in passing. Not where the restart policy gives his work up.
bool user_decides_on_restart(HandlerContext& context);
