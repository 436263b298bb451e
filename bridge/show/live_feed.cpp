/*
 * Runs a background thread that photographs Fusion's windows cycle by cycle, and serves what it
 * gathered to the verb's callers. Thread and callers share one state behind one mutex: the thread
 * takes it briefly to check whether to go on and to store a result, a caller for the whole of its
 * request. Each run is known by its end time, which the thread carries along; once a later start
 * has written another, the older thread leaves at its next check.
 */
#include "bridge/show/live_feed.h"

#include <algorithm>
#include <mutex>

#include "bridge/show/feed_buffer.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/likeness.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kStartHint =
    "Capturing into a box-side ring buffer. Drain it from the container with fusion_live_feed {action:'frames', "
    "since:<lastTick>}, read_file each path, and publish (e.g. zurn-shotlog inject -c fusion-live -d '[main #n] ...'). "
    "tools/live_feed_drain does exactly that.";
constexpr const char* kFramesHint =
    "Each frame is a BOX path (this machine); read_file it from the container and publish it. kind is main|popup; "
    "proof frames come from fusion_prove_result evidence[] with kind:'proof'. Pass since:<tick> to get only what you "
    "have not seen.";

/// The mutex is never held during a call to the agent or a pause.
struct LiveFeedState {
  std::mutex mutex;
  bool running = false;
  bool stop_requested = false;
  double ends_at = 0;  // tells the feed that was started last from one that still takes its last picture
  std::optional<double> started_at;
  FeedBuffer buffer;
};

LiveFeedState& feed() {
  static auto* state = new LiveFeedState;  // never destroyed: the thread may outlive main()
  return *state;
}

void note_error(std::string error) {
  const std::lock_guard lock(feed().mutex);
  feed().buffer.note_error(std::move(error), now_secs());
}

FeedWindow main_window_of(const FusionWindows& fusion) {
  // The main window is looked up by its handle in the list. If it isn't there or has no rectangle,
  // the frame gets an empty object for it.
  const auto main = std::ranges::find(fusion.windows, fusion.main, window_handle);
  const bool has_rect = main != fusion.windows.end() && !(*main)["rect"].empty();
  return {fusion.main_title.value_or("Fusion"), has_rect ? rect_normalize((*main)["rect"]).to_json() : Json::object()};
}

void capture(HandlerContext& context, const std::optional<KeloClient>& agent) {
  // The client is looked up once per run. Without one, each cycle notes this error while the tick
  // still grows, and that is how the buffer comes to report a spinning feed.
  if (!agent) return note_error("kelo loopback unavailable");
  const FusionWindows fusion = fusion_windows(context);
  if (!fusion.main) {
    const std::lock_guard lock(feed().mutex);
    return feed().buffer.note_no_window();
  }
  const KeloAnswer shot =
      kelo_post(*agent, "desktop_screenshot_window", Json::object({{"hwnd", *fusion.main}}), context.caller(), 20);
  if (!shot) return note_error("kelo: " + first_chars(kelo_error_text(shot.error()), 200));
  const std::lock_guard lock(feed().mutex);
  feed().buffer.note_screenshot(main_window_of(fusion), shot.value(), now_secs());
}

bool goes_on(double ends_at) {
  const std::lock_guard lock(feed().mutex);
  // Exact comparison of the doubles is right here, as the thread holds a copy of the very value
  // that `start` stored.
  return feed().ends_at == ends_at && !feed().stop_requested && now_secs() < ends_at;
}

void begin_cycle() {
  const std::lock_guard lock(feed().mutex);
  feed().buffer.begin_cycle();
}

/// A second at a time: a long interval must not keep a stopped feed from being started again.
void pause_between_cycles(double seconds, double ends_at) {
  for (const double until = now_secs() + seconds; now_secs() < until && goes_on(ends_at);)
    sleep_secs(std::min(until - now_secs(), 1.0));
}

void live_feed_thread(HandlerContext context, double interval_seconds, double ends_at) {
  try {
    const std::optional<KeloClient> agent = kelo_client_from_env();
    while (goes_on(ends_at)) {
      begin_cycle();
      capture(context, agent);
      // The interval begins after the capture: a picture that takes 2 s and an interval of 1 s
      // make a cycle of 3 s.
      pause_between_cycles(interval_seconds, ends_at);
    }
  } catch (const std::exception& error) {
    // An exception ends the run and not just its cycle. Its text stays in the buffer for later
    // status requests.
    note_error(error.what());
  }
  const std::lock_guard lock(feed().mutex);
  // If a newer feed has taken over, the flag belongs to that one and must stay set.
  if (feed().ends_at == ends_at) feed().running = false;
}

/// With the state's lock held, so that two starts make one thread.
Json start(LiveFeedState& state, const Json& args, HandlerContext& context) {
  // After a stop request a new run may start at once, even if the old thread is still in its last
  // capture.
  if (state.running && !state.stop_requested) return success({{"alreadyRunning", true}, {"tick", state.buffer.tick()}});
  // The limits bound the load and the life of a forgotten feed: an interval of 0.1 becomes 0.5 s,
  // and a maximum of 7200 becomes 3600 s.
  const double interval_seconds = std::max(number_arg(args, "intervalSec", 1.0), 0.5);
  const double max_seconds = std::min(number_arg(args, "maxSec", 600), 3600.0);
  const double now = now_secs();
  state.ends_at = now + max_seconds;
  // The thread gets a context of its own, as the caller's may be gone before the feed ends. Its
  // first check waits for the lock held here, so it sees the fields set below.
  in_background("live feed",
                [own = HandlerContext(context.program_pointer(), context.caller()), interval_seconds,
                 until = state.ends_at]() mutable { live_feed_thread(std::move(own), interval_seconds, until); });
  state.running = true;
  state.stop_requested = false;
  state.started_at = now;
  // Ticks begin again at 1, so a reader must drop the `since` of the former run or it will miss
  // the new run's early frames.
  state.buffer = FeedBuffer();
  return success(
      {{"started", true}, {"intervalSec", interval_seconds}, {"maxSec", max_seconds}, {"_hint", kStartHint}});
}

/// Any word starts the feed, but "stpo" was to stop it.
void refuse_slip(const std::string& action) {
  constexpr double kAlike = 0.75;
  // The word "start" is compared like any other, so the limit must stay above its likeness to
  // these three.
  for (const char* other : {"status", "frames", "stop"})
    if (action != other && likeness(action, other) >= kAlike)
      throw BadArgument("action", fill("is {}. Did you mean {}?", {action, other}));
}

Json report(const LiveFeedState& state, const Json& details) {
  return success({{"running", state.running}, {"tick", state.buffer.tick()}})
      .merge(details)
      .merge(state.buffer.health(state.running, now_secs()));
}

}  // namespace

Json handle_live_feed(const Json& args, HandlerContext& context) {
  const std::string action = lower(text_arg(args, "action", "status"));
  refuse_slip(action);
  LiveFeedState& state = feed();
  // Held until the answer is complete, so that its frames, counts and verdict belong to the same
  // moment.
  const std::lock_guard lock(state.mutex);
  if (action == "status")
    return report(state, Json::object({{"buffered", state.buffer.buffered()}, {"startedAt", state.started_at}}));
  // A negative `since` is taken as 0. The first cycle has tick 1, so 0 leaves out no frame for its
  // age.
  if (action == "frames")
    return report(state, state.buffer.frames_since(std::max<std::int64_t>(int_arg(args, "since"), 0))
                             .merge(Json::object({{"_hint", kFramesHint}})));
  if (action == "stop") {
    // This only asks: `running` stays true until the thread notices. The buffer is kept, so the
    // frames can still be fetched until the next start.
    state.stop_requested = true;
    return success({{"stopped", true}, {"tick", state.buffer.tick()}});
  }
  return start(state, args, context);
}
