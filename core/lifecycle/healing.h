// fusion_readiness with what it sets right on the way: crash reports, an offered
// update, a launch whose add-in never came up. The sidecar carries these out;
// without one, the answer only tells what it sees.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Answers fusion_readiness.
Json handle_readiness(HandlerContext& context);
/// The sidecar's answer to it, with this program's own beside it for comparison.
Json compare_readiness(HandlerContext& context, const Json& args);
