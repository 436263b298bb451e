// Threads that nobody waits for. What a thread throws would end the whole program, so nothing leaves them.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

/// Whether `work` came to its end; if not, the log says what `name` met.
bool survives(std::string_view name, const std::function<void()>& work);

/// Starts `work` on a thread of its own.
template <typename Work>
void in_background(std::string name, Work work) {
  std::thread([name = std::move(name), work = std::move(work)]() mutable { survives(name, [&] { work(); }); }).detach();
}
