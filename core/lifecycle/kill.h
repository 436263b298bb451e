// Ending Fusion by force: the last resort when it can't be closed (stop.h).
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct FusionProcesses;

/// `errorCode` of a refusal to end a Fusion whose unsaved work can't be copied.
inline constexpr const char* kNotCopied = "changes_not_copied";

/// Closes the documents without work, copies the others, then ends the processes. A Fusion that answers is left alone
/// when its work can't be copied; for one that doesn't, the answer tells what has been lost (at_stake.h).
Json kill_fusion(HandlerContext& context, const FusionProcesses& processes, bool skip_clean_close = false);
/// Before that, where a caller has asked for it: behind a dialog, whoever's it is, Fusion copies nothing. One that
/// won't close is why it has to be ended.
void free_from_dialogs(HandlerContext& context);
/// Answers fusion_kill. Arguments: skipCleanClose.
Json handle_kill(const Json& args, HandlerContext& context);
