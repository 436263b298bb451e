/*
 * Fills calendar fields through Windows' own calls, which take the result first.
 */
#include "core/system/calendar.h"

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
