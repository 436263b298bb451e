// Proves that one part of a library is complete and usable in Fusion, with pictures
// that a person can check.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_prove_library. A chain also passes `_frameSink`, a file that gets
/// each frame as a line of JSON once it is taken, `_skipSteps` and `_sharedWith`.
Json handle_prove_library(const Json& args, HandlerContext& context);
