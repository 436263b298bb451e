// The manners of work that nobody waits for, in a Fusion in which somebody may be at work himself.
#pragma once

#include "bridge/common/bound_steps.h"
#include "core/held_tab.h"

/// While it lives, each step of that context waits for a pause in the user's work, and his tab comes back: after steps
/// that know their document, and at the end.
class BackgroundSteps {
 public:
  explicit BackgroundSteps(HandlerContext& context) : steps_(context, true, Json()) {}

 private:
  const HeldTab held_;  // until the steps have ended
  const BoundSteps steps_;
};
