// While the user works in Fusion, a verb gives his tab back after each of its steps.
#pragma once

/// But not between those of this thread that belong together, because they look at what is in front.
class HeldTab {
 public:
  HeldTab() { ++held_; }
  ~HeldTab() { --held_; }
  HeldTab(const HeldTab&) = delete;
  HeldTab& operator=(const HeldTab&) = delete;

  static bool is_held() { return held_ > 0; }

 private:
  static inline thread_local int held_ = 0;
};
