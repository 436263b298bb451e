/*
 * Shows a time that can run faster than the system's or stand still. One shared state holds the
 * speed and the moment from which the shown time is counted, and a mutex guards it, since any
 * thread may ask, sleep or set the clock. Sleeping and outside time-outs divide by the speed,
 * whereas a stopped clock is simply moved on by whoever sleeps.
 */
#include "core/system/clock.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <thread>

#include "core/system/environment.h"
#include "core/system/system_clock.h"

namespace {

/// Of real time: on Windows a shorter sleep returns at once.
constexpr double kShortestSleep = 0.001;

double system_seconds() {
  return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

struct ClockState {
  std::mutex mutex;
  double speed = 1;       // 0 for a stopped clock
  double real_start = 0;  // system time at which `shown_start` was shown
  double shown_start = 0;

  ClockState() {
    const double wanted = std::atof(environment("ZURN_CLOCK_SPEED").c_str());
    if (wanted > 0) speed = wanted;
    // Several programs that share a fast clock also share the moment from which it runs.
    const double start = std::atof(environment("ZURN_CLOCK_START").c_str());
    real_start = shown_start = start > 0 ? start : system_seconds();
  }

  // At speed 10, a moment 3 real seconds after the start is shown as 30 seconds after it.
  double now() const { return speed == 1 ? system_seconds() : shown_start + (system_seconds() - real_start) * speed; }
};

// The state is made at the first use, and the environment is read then and not again; setting the
// variables later changes nothing.
ClockState& state() {
  static ClockState clock;
  return clock;
}

/// Callers' numbers get here. Windows' calendar ends in the year 3000.
std::time_t calendar_seconds(double at) { return static_cast<std::time_t>(at > 0 ? std::min(at, 32e9) : 0); }

std::string time_text(const std::tm& time, const char* format) {
  char buffer[128];
  // strftime answers 0 when the text doesn't fit into the buffer, which gives an empty string.
  return {buffer, std::strftime(buffer, sizeof buffer, format, &time)};
}

}  // namespace

double now_secs() {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  return std::max(clock.now(), 0.0);
}

long long unix_now() { return static_cast<long long>(now_secs()); }

double real_seconds(double seconds) {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  constexpr double kLongest = 2e6;  // in milliseconds it still fits 32 bits
  // The limit makes 2e9 milliseconds, below the 2,147,483,647 of a signed 32-bit number. A stopped
  // clock has no speed to divide by, so its seconds pass unscaled.
  return std::clamp(clock.speed == 0 ? seconds : seconds / clock.speed, -kLongest, kLongest);
}

double awake_secs() {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  return clock.speed == 0 ? clock.shown_start : system_awake_seconds() * clock.speed;
}

void sleep_secs(double seconds) {
  if (!(seconds > 0)) return;
  {
    // The lock must end with this block: real_seconds below takes the same mutex, which a thread
    // can't lock twice.
    ClockState& clock = state();
    const std::lock_guard lock(clock.mutex);
    if (clock.speed == 0) {
      clock.shown_start += seconds;
      return;
    }
  }
  std::this_thread::sleep_for(std::chrono::duration<double>(std::max(kShortestSleep, real_seconds(seconds))));
}

std::string local_time_text(double at, const char* format) {
  return time_text(local_calendar(calendar_seconds(at)), format);
}

std::string utc_time_text(double at, const char* format) {
  return time_text(utc_calendar(calendar_seconds(at)), format);
}

void run_clock_at(double speed, double start) {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  clock.shown_start = clock.real_start = start;
  clock.speed = speed;
}

void stop_clock_at(double at) {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  clock.speed = 0;
  clock.shown_start = at;
}
