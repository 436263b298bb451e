// While the user works in Fusion, a verb that has brought another tab forward gives him his own back after each step.
// Steps that look at what is in front belong together: between them, the verb's tab has to stay.
#pragma once

#include <utility>

#include "core/context.h"

/// Around such steps; may be nested.
class HeldTab {
 public:
  explicit HeldTab(HandlerContext& context) : context_(context) { ++context_.on_its_way.held_tabs; }
  ~HeldTab() { --context_.on_its_way.held_tabs; }
  HeldTab(const HeldTab&) = delete;
  HeldTab& operator=(const HeldTab&) = delete;

 private:
  HandlerContext& context_;
};

/// In the middle of them, around one that needs nothing in front: the user has his tab meanwhile.
class ReleasedTab {
 public:
  explicit ReleasedTab(HandlerContext& context)
      : context_(context), held_before_(std::exchange(context.on_its_way.held_tabs, 0)) {}
  ~ReleasedTab() { context_.on_its_way.held_tabs = held_before_; }
  ReleasedTab(const ReleasedTab&) = delete;
  ReleasedTab& operator=(const ReleasedTab&) = delete;

 private:
  HandlerContext& context_;
  const int held_before_;
};
