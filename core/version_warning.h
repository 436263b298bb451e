// The add-in tells once in a verb when the cloud has a newer version of a design on which it works.
#pragma once

#include <string>

/// Hears it for the length of a verb, on its thread; a verb within another has its own.
class VersionWarning {
 public:
  VersionWarning();
  ~VersionWarning();
  VersionWarning(const VersionWarning&) = delete;
  VersionWarning& operator=(const VersionWarning&) = delete;

  static void hear(const std::string& text);
  /// Empty without one, and once somebody has told it.
  static std::string take();

 private:
  const std::string outer_;
};
