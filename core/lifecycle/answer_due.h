// A verb answers within the time that its entry in the catalogue names.
#pragma once

#include <optional>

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

std::optional<double> answer_due_at(const HandlerContext& context);
