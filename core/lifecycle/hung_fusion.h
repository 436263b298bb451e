// A Fusion that `hang_gate` found hung. Ending it loses what was never saved, so only the user may decide that: it is
// restarted by itself where nothing is lost, or where the restart policy gives work up.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Restarts it, or asks the user; what the caller is told of it.
Json answer_for_hung_fusion(HandlerContext& context, const Json& verdict);
