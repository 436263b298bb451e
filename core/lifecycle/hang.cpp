#include "core/lifecycle/hang.h"

#include <algorithm>
#include <thread>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/kill.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kOperationCeiling = 1800;
constexpr double kSilenceSeconds = 180;
constexpr double kForgottenAfter = 600;  // without a look at Fusion, nobody knows what happened in between
constexpr double kCountEvery = 2;
constexpr double kLongestCount = 45;      // what takes longer was the machine's sleep, or a change of its clock
constexpr double kAliveShare = 0.05 / 7;  // 5 ms of processor time in 0.7 s
constexpr double kWorkingShare = 0.15;

/// How much of one processor Fusion uses during the next `seconds`.
double processor_share(HandlerContext& context, double seconds) {
  const std::uint64_t before = context.host().fusion_process_time();
  sleep_secs(seconds);
  const std::uint64_t after = context.host().fusion_process_time();
  return after > before ? static_cast<double>(after - before) / 1e7 / real_seconds(seconds) : 0;
}

/// The verdict while a long operation accounts for the silence.
std::optional<Json> check_long_operation(HandlerContext& context) {
  const std::optional<BusyMarker> busy = addin_busy_command(context);
  if (!busy) return std::nullopt;
  const double elapsed = now_secs() - busy->started_at;
  const bool under_ceiling = elapsed < kOperationCeiling;
  if (!under_ceiling && processor_share(context, 0.7) <= kAliveShare) return std::nullopt;
  return Json::object({{"hung", false},
                       {"phase", "long-op-in-flight"},
                       {"longOp", busy->command},
                       {"longOpElapsedSec", round_to(elapsed, 1)},
                       {"keptBy", under_ceiling ? "under-ceiling" : "fusion-cpu-active"}});
}

std::vector<std::string> titles_of(const std::vector<Json>& windows) {
  std::vector<std::string> titles;
  for (const Json& window : windows)
    if (const std::string& title = window["title"].as_text(); contains(title, "Fusion")) titles.push_back(title);
  return titles;
}

Json::Array hang_signals(HandlerContext& context) {
  Json::Array signals;
  const WindowList own = list_fusion_windows(context);
  const std::optional<std::int64_t> main = fusion_windows_in(own.windows).main;
  if (main && context.host().window_is_hung(*main)) signals.push_back("IsHungAppWindow");
  if (!ghost_window_hwnds(list_desktop_windows(context).windows, titles_of(own.windows)).empty())
    signals.push_back("GhostWindow");
  return signals;
}

void count_time(LifecycleState::Silence& silence) {
  const double now = now_secs(), passed = now - silence.counted_at;
  if (passed > 0 && passed <= kLongestCount) silence.watched += passed;
  silence.counted_at = now;
}

/// Looks at Fusion may be minutes apart, and the clock doesn't tell whether the machine slept in between.
void count_while_awake(const std::shared_ptr<Program>& program, double since) {
  for (LifecycleState& state = *program->lifecycle;;) {
    sleep_secs(kCountEvery);
    const std::lock_guard lock(state.mutex);
    if (state.silence.since != since || now_secs() - state.silence.last_seen_at > kForgottenAfter) return;
    count_time(state.silence);
  }
}

/// Seconds for which Fusion has been silent and idle, as far as it was watched.
double silence_so_far(HandlerContext& context) {
  double last_answer = 0;
  {
    const std::lock_guard lock(context.program().addin->mutex);
    last_answer = context.program().addin->answered_at;
  }
  const std::vector<std::uint32_t> pids = context.host().fusion_pids();
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  LifecycleState::Silence& silence = state.silence;
  const double now = now_secs();
  const bool same_silence = silence.since > 0 && silence.pids == pids && last_answer < silence.since &&
                            now - silence.last_seen_at <= kForgottenAfter;
  if (!same_silence) {
    silence = {.since = now, .pids = pids, .counted_at = now};
    std::thread(count_while_awake, context.program_pointer(), now).detach();
  } else {
    count_time(silence);
  }
  silence.last_seen_at = now;
  return silence.watched;
}

Json alive(HandlerContext& context, Json verdict) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.silence = {};
  return verdict;
}

}  // namespace

std::vector<std::int64_t> ghost_window_hwnds(const std::vector<Json>& desktop,
                                             const std::vector<std::string>& fusion_titles) {
  std::vector<std::int64_t> ghosts;
  for (const Json& window : desktop) {
    if (window["className"] != Json("Ghost") || !window_is_visible(window)) continue;
    const std::string& title = window["title"].as_text();  // "... - Autodesk Fusion (Not Responding)"
    const bool stands_for_fusion = std::any_of(fusion_titles.begin(), fusion_titles.end(),
                                               [&](const std::string& own) { return title.starts_with(own); });
    if (const auto hwnd = window_handle(window); hwnd && stands_for_fusion) ghosts.push_back(*hwnd);
  }
  return ghosts;
}

Json hang_gate(HandlerContext& context) {
  if (std::optional<Json> operation = check_long_operation(context)) return *std::move(operation);
  const Json::Array signals = hang_signals(context);
  if (signals.empty()) return alive(context, Json::object({{"hung", false}, {"phase", "pumping"}}));
  if (addin_status_get(context, 20))
    return alive(context, Json::object({{"hung", false}, {"phase", "busy-not-hung"}, {"signals", signals}}));
  if (processor_share(context, 1.5) >= kWorkingShare)
    return alive(
        context,
        Json::object(
            {{"hung", false}, {"phase", "busy-not-hung"}, {"keptBy", "fusion-cpu-active"}, {"signals", signals}}));
  const double held = silence_so_far(context);
  const bool confirmed = held >= kSilenceSeconds;
  return Json::object({{"hung", confirmed},
                       {"phase", confirmed ? "confirmed" : "suspect"},
                       {"heldSeconds", round_to(held, 1)},
                       {"signals", signals}});
}

bool hang_may_be_work(const Json& verdict) {
  const std::string& phase = verdict["phase"].as_text();
  return phase == "suspect" || phase == "busy-not-hung" || phase == "long-op-in-flight";
}

void restart_hung_fusion(HandlerContext& context) {
  const std::vector<std::uint32_t> hung = context.host().fusion_pids();
  const std::lock_guard turn(context.program().lifecycle->starting);
  if (context.host().fusion_pids() != hung) return;                // another request has done it meanwhile
  handle_kill(Json::object({{"skipCleanClose", true}}), context);  // its documents can't be reached
  sleep_secs(6);
  handle_start(context);
}
