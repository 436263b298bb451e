// While the user works in Fusion, a verb gives his tab back after each of its steps.
#pragma once

#include <utility>

/// But not between those of this thread that belong together, because they look at what is in front.
class HeldTab {
 public:
  HeldTab() { ++held_; }
  ~HeldTab() { --held_; }
  HeldTab(const HeldTab&) = delete;
  HeldTab& operator=(const HeldTab&) = delete;

  static bool is_held() { return held_ > 0; }

 private:
  friend class ReleasedTab;
  static inline thread_local int held_ = 0;
};

/// Around a step that needs nothing in front before it or after it, in the middle of such work.
class ReleasedTab {
 public:
  ReleasedTab() : held_before_(std::exchange(HeldTab::held_, 0)) {}
  ~ReleasedTab() { HeldTab::held_ = held_before_; }
  ReleasedTab(const ReleasedTab&) = delete;
  ReleasedTab& operator=(const ReleasedTab&) = delete;

 private:
  int held_before_;
};
