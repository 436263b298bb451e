/*
 * Fills calendar fields through POSIX's reentrant calls, which share no static buffer.
 */
#include "core/system/calendar.h"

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
