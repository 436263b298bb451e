/*
 * Keeps the time at which each answer is due in the program's lifecycle state, under its mutex and
 * keyed by the address of the context. An AnswerDue enters that time and removes it when it ends;
 * seconds_left looks it up, and a context without an entry has infinite time.
 */
#include "core/answer_due.h"

#include <limits>

#include "core/context.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"

namespace {

constexpr double kStepSeconds = 10;

}  // namespace

AnswerDue::AnswerDue(const HandlerContext& context, double seconds) : context_(context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  // Replaces an earlier time for the same context, and whichever AnswerDue ends first removes the
  // entry.
  state.answers_due[&context] = now_secs() + seconds;
}

AnswerDue::~AnswerDue() {
  LifecycleState& state = *context_.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.answers_due.erase(&context_);
}

double seconds_left(const HandlerContext& context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  const auto found = state.answers_due.find(&context);
  return found == state.answers_due.end() ? std::numeric_limits<double>::infinity() : found->second - now_secs();
}

// With 9.9 seconds left it is true, with exactly 10 still false. Past the due time the rest is
// negative, which counts too.
bool time_is_up(const HandlerContext& context) { return seconds_left(context) < kStepSeconds; }
