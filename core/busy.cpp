/*
 * Finds the command that holds Fusion up. Each LongOperation keeps an entry in a shared list while
 * it lives; the add-in's status and its requests in flight are looked at only when that list gives
 * no answer.
 */
#include "core/busy.h"

#include <atomic>
#include <mutex>
#include <vector>

#include "core/base/members.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

/// An add-in request that has been in flight for less than this holds nobody up.
constexpr double kNoticeableSeconds = 5;

struct Operation {
  std::uint64_t id;
  BusyMarker marker;
};

// Guards the list below, as operations may begin and end on different threads.
std::mutex operations_mutex;
std::vector<Operation> operations;

/// Until Fusion has answered, an operation holds nothing up: it waits for Fusion too.
std::optional<BusyMarker> own_operation(HandlerContext& context) {
  // This is a copy, so the list isn't locked while the add-in's state is asked.
  std::optional<BusyMarker> operation = long_operation_in_progress();
  return operation && addin_has_answered_since(context, operation->started_at) ? operation : std::nullopt;
}

}  // namespace

Json BusyMarker::to_json() const { return Json::object({{"command", command}, {"startedAt", started_at}}); }

LongOperation::LongOperation(std::string label) {
  static std::atomic<std::uint64_t> next{1};
  id_ = next++;
  const std::lock_guard lock(operations_mutex);
  operations.push_back({id_, {std::move(label), now_secs()}});
}

LongOperation::~LongOperation() {
  const std::lock_guard lock(operations_mutex);
  // Removed by id and not from the end, since operations needn't end in reverse order.
  std::erase_if(operations, [&](const Operation& operation) { return operation.id == id_; });
}

std::optional<BusyMarker> long_operation_in_progress() {
  const std::lock_guard lock(operations_mutex);
  return operations.empty() ? std::nullopt : std::optional(operations.back().marker);
}

std::optional<BusyMarker> addin_busy_command(HandlerContext& context) {
  return addin_busy_command(context, addin_status_get(context, 1.5).value_or(Json()));
}

std::optional<BusyMarker> addin_busy_command(HandlerContext& context, const Json& addin_status) {
  if (auto own = own_operation(context)) return own;
  const double now = now_secs();
  // The add-in gives a duration, which becomes a start: at 1000 with 12 seconds elapsed, it is
  // 988.
  if (addin_status["busy"].is_true())
    return BusyMarker{text_member(addin_status, "busyCommand", "unknown"),
                      now - addin_status["elapsedSeconds"].as_double()};
  AddinState& state = *context.program().addin;
  const std::lock_guard lock(state.mutex);
  for (const AddinRequest& request : state.in_flight) {
    // With silence since 100, a request sent at 103 is passed over however old it gets, while one
    // sent at 98 counts from 103 on.
    const bool sent_into_silence = state.silent_since && request.started_at > *state.silent_since;
    if (now - request.started_at >= kNoticeableSeconds && !sent_into_silence)
      return BusyMarker{request.command, request.started_at};
  }
  return std::nullopt;
}
