// What a verb, or its work in the background, does in Fusion goes to the same documents.
#pragma once

#include "core/context.h"

class BoundSteps {
 public:
  /// As HandlerContext::begin_steps.
  BoundSteps(HandlerContext& context, bool keeps_tab, const Json& document) : context_(context) {
    context.begin_steps(keeps_tab, document);
  }
  ~BoundSteps() { context_.end_steps(); }
  BoundSteps(const BoundSteps&) = delete;
  BoundSteps& operator=(const BoundSteps&) = delete;

 private:
  HandlerContext& context_;
};
