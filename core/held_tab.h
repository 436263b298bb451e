// While the user works in Fusion, a verb that has brought another tab forward gives him his own back after each step.
// Steps that look at what is in front belong together: between them, the verb's tab has to stay.
#pragma once

/// Around such steps. Holds for this thread, and may be nested.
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

/// In the middle of them, around one that needs nothing in front: the user has his tab meanwhile.
class ReleasedTab {
 public:
  ReleasedTab() : held_before_(HeldTab::held_) { HeldTab::held_ = 0; }
  ~ReleasedTab() { HeldTab::held_ = held_before_; }
  ReleasedTab(const ReleasedTab&) = delete;
  ReleasedTab& operator=(const ReleasedTab&) = delete;

 private:
  int held_before_;
};
