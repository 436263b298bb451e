// What becomes of a Fusion that doesn't answer. Ending a hung one loses what was never saved, so only the user
// may decide that: it is restarted by itself where nothing is lost, or where the restart policy gives work up.
#pragma once

#include <optional>

#include "core/base/json.h"

class HandlerContext;

enum class Met { before_command, after_timeout };

/// For a caller whose command meets a silent Fusion. Hung: it is restarted, or the user is asked. Working, most likely:
/// the caller is told to wait. Nothing when Fusion itself answers, so that only its add-in is silent.
std::optional<Json> refuse_silent_fusion(HandlerContext& context, Met met);

/// The same for callers who only ask whether Fusion is ready, and so pass no gate. In the background: the look takes up
/// to 20 seconds, and a restart minutes.
void look_after_silent_fusion(const HandlerContext& context);

/// When the program starts: the buttons of notices about a hung Fusion that still stand go on doing what they say.
void await_hang_choices(HandlerContext& context);
