// Answers fusion_readiness, and sets right on the way what keeps Fusion from being ready: it closes crash reports,
// takes an offered update, and restarts a Fusion whose add-in never came up. The sidecar (core/channels/sidecar.h)
// carries these out; without one, the answer only tells what is to be seen. A Fusion that hangs is dealt
// with as before any command (hung_fusion.h).
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Answers fusion_readiness.
Json handle_readiness(HandlerContext& context);
/// The sidecar's answer to it, with this program's own beside it for comparison.
Json compare_readiness(HandlerContext& context, const Json& args);
