// Making Fusion run with its add-in serving. A Fusion that runs already is kept,
// unless its add-in is missing for good and nobody's work is at risk; a closed
// one comes up minimised, without taking the user's focus.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Answers fusion_start. Takes up to a minute; a launch that takes longer is
/// answered with `stillLaunching` and followed with fusion_readiness.
Json handle_start(HandlerContext& context);
