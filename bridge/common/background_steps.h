// Work that nobody waits for, in a Fusion in which somebody may be at work himself.
#pragma once

#include "bridge/common/bound_steps.h"
#include "core/held_tab.h"

/// While it lives, each of the context's steps waits for a pause in the user's work. He gets his tab back at the end,
/// and before that after every step that needs nothing in front.
class BackgroundSteps {
 public:
  explicit BackgroundSteps(HandlerContext& context) : held_(context), steps_(context, true, Json()) {}

 private:
  const HeldTab held_;  // until the steps have ended
  const BoundSteps steps_;
};
