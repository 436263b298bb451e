// Whether Fusion takes input right now.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of the verb `interactive`. Without the probe only the add-in's
/// status is read, and nothing is sent into Fusion.
Json handle_interactive(HandlerContext& context, bool probe_main_thread);
