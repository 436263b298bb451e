#pragma once

#include <chrono>
#include <functional>
#include <thread>

/// Whether the condition came to hold, in a time that is ample on a busy machine too, and shorter than ctest's.
inline bool eventually(const std::function<bool()>& condition) {
  using namespace std::chrono_literals;
  const auto deadline = std::chrono::steady_clock::now() + 5min;
  for (; std::chrono::steady_clock::now() < deadline; std::this_thread::sleep_for(20ms))
    if (condition()) return true;
  return false;
}
