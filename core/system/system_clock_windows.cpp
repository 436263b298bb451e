/*
 * Wraps the calendar calls, whose arguments Microsoft's library takes in the opposite order to
 * POSIX, and the interrupt time without sleep.
 */
#include "core/system/system_clock.h"

#include "core/system/win32.h"

std::tm local_calendar(std::time_t at) {
  std::tm time{};
  ::localtime_s(&time, &at);
  return time;
}

std::tm utc_calendar(std::time_t at) {
  std::tm time{};
  ::gmtime_s(&time, &at);
  return time;
}

double system_awake_seconds() {
  ULONGLONG tenths_of_microseconds = 0;
  ::QueryUnbiasedInterruptTime(&tenths_of_microseconds);
  // The count is in units of 100 ns, so 25,000,000 of them are 2.5 seconds.
  return static_cast<double>(tenths_of_microseconds) / 1e7;
}
