#include "core/system/clock.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <thread>

namespace {

double system_seconds() {
  return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

struct ClockState {
  std::mutex mutex;
  double speed = 1;       // 0 for a stopped clock
  double real_start = 0;  // system time at which `shown_start` was shown
  double shown_start = 0;

  ClockState() {
    const char* text = std::getenv("ZURN_CLOCK_SPEED");
    const double wanted = text ? std::atof(text) : 1;
    if (wanted > 0) speed = wanted;
    // Several programs that share a fast clock also share the moment from which it runs.
    const char* start = std::getenv("ZURN_CLOCK_START");
    real_start = shown_start = start && std::atof(start) > 0 ? std::atof(start) : system_seconds();
  }

  double now() const { return speed == 1 ? system_seconds() : shown_start + (system_seconds() - real_start) * speed; }
};

ClockState& state() {
  static ClockState clock;
  return clock;
}

std::string time_text(const std::tm& time, const char* format) {
  char buffer[128];
  return {buffer, std::strftime(buffer, sizeof buffer, format, &time)};
}

}  // namespace

double now_secs() {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  const double now = clock.speed == 0 ? clock.shown_start : clock.now();
  return now > 0 ? now : 0;
}

long long unix_now() { return static_cast<long long>(now_secs()); }

double real_seconds(double seconds) {
  ClockState& clock = state();
  const std::lock_guard lock(clock.mutex);
  return clock.speed == 0 ? seconds : seconds / clock.speed;
}

void sleep_secs(double seconds) {
  if (!(seconds > 0)) return;
  {
    ClockState& clock = state();
    const std::lock_guard lock(clock.mutex);
    if (clock.speed == 0) {
      clock.shown_start += seconds;
      return;
    }
  }
  std::this_thread::sleep_for(std::chrono::duration<double>(real_seconds(seconds)));
}

std::string local_time_text(double at, const char* format) {
  const auto seconds = static_cast<std::time_t>(at);
  std::tm time{};
  localtime_r(&seconds, &time);
  return time_text(time, format);
}

std::string utc_time_text(double at, const char* format) {
  const auto seconds = static_cast<std::time_t>(at);
  std::tm time{};
  gmtime_r(&seconds, &time);
  return time_text(time, format);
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
