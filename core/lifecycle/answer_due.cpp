/*
 * Keeps due times in a map of the lifecycle state, under its mutex, keyed by the address of the
 * context. So the context must outlive its AnswerDue, a second one for it overwrites the first
 * time, and a copied context finds none.
 */
#include "core/lifecycle/answer_due.h"

#include "core/context.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"

AnswerDue::AnswerDue(const HandlerContext& context, double seconds) : context_(context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.answers_due[&context] = now_secs() + seconds;
}

AnswerDue::~AnswerDue() {
  LifecycleState& state = *context_.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.answers_due.erase(&context_);
}

std::optional<double> answer_due_at(const HandlerContext& context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  const auto found = state.answers_due.find(&context);
  return found == state.answers_due.end() ? std::nullopt : std::optional(found->second);
}
