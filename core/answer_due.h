// A verb answers within the time that its entry in the catalogue names.
#pragma once

class HandlerContext;

/// Says when the answer is due, for as long as it lives. That holds for this very record: a copy serves a task that may
/// outlive the request, and has all the time it needs.
class AnswerDue {
 public:
  AnswerDue(const HandlerContext& context, double seconds);
  ~AnswerDue();
  AnswerDue(const AnswerDue&) = delete;
  AnswerDue& operator=(const AnswerDue&) = delete;

 private:
  const HandlerContext& context_;
};

/// Until then; infinite for a verb that may take as long as it needs.
double seconds_left(const HandlerContext& context);
/// Whether too little is left for another step. What waits for Fusion gives up then.
bool time_is_up(const HandlerContext& context);
