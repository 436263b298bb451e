// The snapshot behind fusion_readiness: asks the add-in, the desktop agent and
// Fusion's MCP server side by side, so that it takes no longer than the slowest.
#pragma once

#include "core/lifecycle/readiness.h"

class HandlerContext;

/// Changes nothing. The caller adds what it does and learns itself: the user,
/// the update that it took, crash reports.
ReadinessFacts gather_readiness_facts(HandlerContext& context);
