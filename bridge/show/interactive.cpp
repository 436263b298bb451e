/*
 * Decides whether Fusion can be driven now, from the add-in's status and, if asked for, a tiny
 * script timed on its way through Fusion's main thread. The script is sent only when a status came
 * and isn't busy, so a busy Fusion gets no further work from here. The last banner is reported
 * alongside and has no say in the verdict.
 */
#include "bridge/show/interactive.h"

#include <cstdint>
#include <optional>

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/system/clock.h"

namespace {

constexpr std::int64_t kSlowMainThreadMs = 2500;

constexpr const char* kInteractiveHint =
    "Fusion is taking input: drive it. The tour's narrator stamps fusion-busy / fusion-interactive transitions in the "
    "record from this probe.";
constexpr const char* kBusyHint =
    "Fusion is busy (a long command, active jobs, or a slow main thread); wait and probe again before driving.";
constexpr const char* kNoAddinHint = "The add-in doesn't answer: fusion_readiness tells why, and what to do.";

struct MainThread {
  // Both unknown unless the probe ran through.
  std::optional<bool> active_jobs;
  std::optional<std::int64_t> latency_ms;
  bool slow = false;
};

/// The script is tiny, so its time is that of the main thread's queue.
MainThread probe(HandlerContext& context) {
  // `addin_timing` is a running total of the context, so the probe's own share is the difference
  // between two readings.
  const double started = now_secs(), in_addin_before = context.addin_timing.addin;
  const Json answer = run_script(context, trim_end(embedded_script("scripts/active_jobs.py")));
  // The gates around a command take a second of their own, which says nothing about Fusion.
  const double in_addin = context.addin_timing.addin - in_addin_before;
  // The time spent in the add-in is preferred, and the wall clock stands in when that total didn't
  // grow. With 0.4 s in the add-in and 1.5 s overall, the latency is 400 ms and not slow.
  const auto latency_ms = static_cast<std::int64_t>((in_addin > 0 ? in_addin : now_secs() - started) * 1000);

  MainThread found;
  found.slow = latency_ms >= kSlowMainThreadMs;  // also when the wait ended in a time-out
  // A failed probe reports no latency, yet `slow` is already set and can still deny `interactive`.
  if (!answer["success"].is_true()) return found;
  found.latency_ms = latency_ms;
  // Anything but a boolean leaves the jobs unknown instead of counting as none.
  if (const Json& jobs = answer["data"]["result"]["jobs"]; jobs.is_bool()) found.active_jobs = jobs.as_bool();
  return found;
}

Json last_banner() {
  const std::optional<Banner> banner = palette_last_banner();
  if (!banner) return Json::object({{"lastAction", nullptr}});
  return Json::object({{"lastAction", "show"},
                       {"lastTitle", banner->title},
                       {"ok", banner->accepted},
                       {"error", banner->error.empty() ? Json() : Json(banner->error)},
                       {"secondsAgo", static_cast<std::int64_t>(now_secs() - banner->at)}});
}

}  // namespace

Json handle_interactive(HandlerContext& context, bool probe_main_thread) {
  const std::optional<Json> status = addin_status_get(context, 3);
  // Without a status this is false as well, so `addinUp` is what tells an absent add-in from an
  // idle one.
  const bool busy = status && (*status)["busy"].is_true();
  const bool free = status && !busy;
  const MainThread main_thread = free && probe_main_thread ? probe(context) : MainThread();
  // Unknown jobs don't block, because an empty optional is unequal to true just as false is. When
  // the probe is skipped, the status alone decides.
  const bool interactive = free && !main_thread.slow && main_thread.active_jobs != true;
  return success({{"interactive", interactive},
                  {"addinUp", status.has_value()},
                  {"addinBusy", busy},
                  {"activeJobs", main_thread.active_jobs},
                  {"mainThreadMs", main_thread.latency_ms},
                  {"palette", last_banner()},
                  {"_hint", interactive ? kInteractiveHint
                            : status    ? kBusyHint
                                        : kNoAddinHint}});
}
