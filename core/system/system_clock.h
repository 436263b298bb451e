// What the clock asks the system.
#pragma once

#include <ctime>

std::tm local_calendar(std::time_t at);
std::tm utc_calendar(std::time_t at);

/// From no particular moment on, without the time that the machine slept.
double system_awake_seconds();
