// The program's one clock. Nobody else asks what time it is, and nobody else sleeps.
//
// Waits here last from seconds to a quarter of an hour. ZURN_CLOCK_SPEED makes
// the clock run that many times faster, and every wait and time-out follows it.
#pragma once

#include <string>

/// Seconds since 1970, with their fraction; 0 for a clock set before that.
double now_secs();
/// The same as whole seconds.
long long unix_now();
/// Seconds for which the machine was awake, from no particular moment on: for how long something lasts.
double awake_secs();
/// Blocks the calling thread; negative or zero returns at once.
void sleep_secs(double seconds);

/// How long `seconds` of this clock last for someone outside, such as a socket's time-out; some weeks at most.
double real_seconds(double seconds);

/// Local time in the form of strftime, such as "%Y-%m-%d %H:%M:%S".
std::string local_time_text(double at, const char* format);
std::string utc_time_text(double at, const char* format);

/// For tests: the clock runs `speed` times as fast as real time, counted from
/// `start` (seconds since 1970), which several programs may share.
void run_clock_at(double speed, double start);
/// For tests: the clock stands at `at`, and only sleeping moves it.
void stop_clock_at(double at);
