// The few window calls that the host layer is made of.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "os-win/os_host.h"

struct Foreground {
  std::int64_t hwnd = 0;  // 0 when no window is in front
  std::uint32_t pid = 0;
  double idle_seconds = 0;  // since the user's last key or mouse input
};

struct WindowFacts {
  bool hung = false;
  bool maximised = false;
  double dpi_scale = 1;
  std::pair<int, int> client_origin;
  std::optional<WorkArea> work_area;  // of the nearest monitor
};

class WindowSystem {
 public:
  virtual ~WindowSystem() = default;
  /// Nothing when the system doesn't tell.
  virtual std::optional<Foreground> foreground() = 0;
  virtual std::optional<WindowFacts> facts(std::int64_t hwnd) = 0;
  virtual void put_behind(std::int64_t hwnd) = 0;  // without activating, moving or resizing it
  virtual void minimise(std::int64_t hwnd) = 0;    // without activating it
  /// While on, other programs' requests for the foreground are refused, and
  /// windows minimise without animation; off restores what was set before.
  virtual void lock_foreground(bool on) = 0;
};

/// Windows' own desktop. Elsewhere, and in tests, it is the simulated one; without that, no question is answered.
std::unique_ptr<WindowSystem> window_system_new();
