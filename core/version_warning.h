// The add-in tells once in a verb when the cloud has a newer version of the design on which it works.
#pragma once

#include <string>
#include <utility>

/// Hears it for the length of a verb, on its thread.
class VersionWarning {
 public:
  VersionWarning() : outer_(take()) {}
  ~VersionWarning() { text_ = outer_; }
  VersionWarning(const VersionWarning&) = delete;
  VersionWarning& operator=(const VersionWarning&) = delete;

  static void hear(std::string text) { text_ = std::move(text); }
  /// Empty without one, and once somebody has told it.
  static std::string take() { return std::exchange(text_, {}); }

 private:
  static inline thread_local std::string text_;
  const std::string outer_;
};
