// What a run of the live feed has seen: a ring of frames, and enough counts to
// tell a live feed from one that only spins. No lock, thread or clock of its own.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "core/base/json.h"

/// Fusion's main window at the time of a capture.
struct FeedWindow {
  std::string title;
  Json rect;
};

class FeedBuffer {
 public:
  void begin_cycle() { ++tick_; }
  void note_no_window() { ++no_window_; }
  void note_error(std::string error, double at);
  /// Takes the frames out of the agent's answer to a screenshot: the main window's and its popups'.
  void note_screenshot(const FeedWindow& window, const Json& shot, double at);

  std::int64_t tick() const { return tick_; }
  std::size_t buffered() const { return frames_.size(); }
  /// {frames, count}: `count` frames are of later cycles than `tick`, and `frames` are the newest 200 of them.
  Json frames_since(std::int64_t tick) const;
  /// The counts, the last error and `healthy`; with `_honesty` when it must not pass for live.
  Json health(bool running, double now) const;

 private:
  std::optional<std::string> why_not_live(bool running, double now) const;

  std::int64_t tick_ = 0, captured_ = 0, no_window_ = 0;
  std::deque<Json> frames_;  // oldest first
  Json last_shot_keys_;
  std::optional<std::string> last_error_;
  std::optional<double> last_error_at_, last_capture_at_;
};
