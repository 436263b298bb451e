/*
 * Wraps the reentrant calendar calls, which share no buffer between threads, and a clock that on
 * Linux stands still while the machine is suspended.
 */
#include "core/system/system_clock.h"

std::tm local_calendar(std::time_t at) {
  std::tm time{};
  ::localtime_r(&at, &time);
  return time;
}

std::tm utc_calendar(std::time_t at) {
  std::tm time{};
  ::gmtime_r(&at, &time);
  return time;
}

double system_awake_seconds() {
  std::timespec time{};
  ::clock_gettime(CLOCK_MONOTONIC, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}
