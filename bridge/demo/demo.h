// Two of the three things that fusion_demo does: the demo for a first-time user, and the older tour, which goes through
// a list of steps. The third is the guided tour in bridge/tour.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The demo for a first-time user. It keeps no state: every call passes the gates that
/// are open already (installed, running, signed in, cloud search, a design) and tells at
/// which `stage` it stopped, until `done` is true.
Json handle_demo_staged(const Json& args, HandlerContext& context);

/// Starts the step-list tour on a thread of its own and answers its plan at once. The
/// tour's record is in the demo registry before the answer is sent.
Json handle_demo_legacy(const Json& args, HandlerContext& context);
