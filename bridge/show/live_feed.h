// A look into Fusion for a caller who can't see the screen: a thread captures
// Fusion's windows about once a second, and the caller drains their paths.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The verb `live_feed`: start, stop, status and frames.
Json handle_live_feed(const Json& args, HandlerContext& context);
