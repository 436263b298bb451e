// The manners of work that nobody waits for, in a Fusion in which somebody may be at work himself.
#pragma once

#include "core/context.h"
#include "core/held_tab.h"

/// While it lives, each step of that context waits for a pause in the user's work, and his tab comes back: after steps
/// that know their document, and at the end.
class BackgroundSteps {
 public:
  explicit BackgroundSteps(HandlerContext& context) : context_(context) { context.begin_steps(true, Json()); }
  ~BackgroundSteps() { context_.end_steps(); }
  BackgroundSteps(const BackgroundSteps&) = delete;
  BackgroundSteps& operator=(const BackgroundSteps&) = delete;

 private:
  HandlerContext& context_;
  const HeldTab held_;
};
