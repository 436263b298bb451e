#include "os-win/focus_guard.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <thread>

#include "core/system/clock.h"
#include "os-win/window_system.h"

namespace {

constexpr double kCheckSeconds = 0.05;  // of real time, however fast the clock runs
constexpr double kProcessListSeconds = 2;
constexpr double kRecentInputSeconds = 5;
/// Fusion keeps the user's attention until they worked elsewhere for this long.
constexpr double kAwaySeconds = 3;
constexpr double kAftercareSeconds = 20;
constexpr double kSameInputSeconds = 0.05;  // two readings of one input differ by less
constexpr double kAftercareCheckSeconds = 0.2;

std::atomic<bool> is_users_choice{false};  // that Fusion is in front
std::mutex guards_mutex;
int running_guards = 0;

class FocusGuard {
 public:
  FocusGuard(double seconds, bool minimise, std::function<std::vector<std::uint32_t>()> fusion_processes)
      : end_(now_secs() + std::max(seconds, 0.0)),
        minimise_(minimise),
        fusion_processes_(std::move(fusion_processes)) {}

  void run() {
    enter();
    while (now_secs() < end_) {
      check();
      sleep_secs(kCheckSeconds / real_seconds(1));
    }
    aftercare();
    leave();
  }

 private:
  void enter() {
    const std::lock_guard lock(guards_mutex);
    if (running_guards++ == 0) windows_->lock_foreground(true);
    const auto front = windows_->foreground();
    fusion_was_in_front_ = front && is_fusion(*front);
    if (fusion_was_in_front_) is_users_choice = true;
  }

  void leave() {
    const std::lock_guard lock(guards_mutex);
    if (--running_guards == 0) windows_->lock_foreground(false);
  }

  bool is_fusion(const Foreground& front) {
    if (front.hwnd == 0) return false;
    if (now_secs() - listed_at_ > kProcessListSeconds) {
      pids_ = fusion_processes_();
      listed_at_ = now_secs();
    }
    return std::find(pids_.begin(), pids_.end(), front.pid) != pids_.end();
  }

  void check() {
    const auto front = windows_->foreground();
    if (!front) return;
    const double last_input = now_secs() - front->idle_seconds;
    if (is_fusion(*front)) {
      if (!fusion_was_in_front_ && front->idle_seconds < kRecentInputSeconds) is_users_choice = true;
      fusion_was_in_front_ = true;
      if (!is_users_choice) push_away(*front);
      return;
    }
    if (fusion_was_in_front_ || left_at_ == 0) {
      left_at_ = now_secs();
      input_when_left_ = last_input;
    } else if (is_users_choice && now_secs() - left_at_ >= kAwaySeconds &&
               std::abs(last_input - input_when_left_) > kSameInputSeconds) {
      is_users_choice = false;
    }
    fusion_was_in_front_ = false;
  }

  void push_away(const Foreground& front) {
    if (minimise_)
      windows_->minimise(front.hwnd);
    else
      windows_->put_behind(front.hwnd);
  }

  /// A window that Fusion opened at the very end may still be in front.
  void aftercare() {
    const double until = now_secs() + kAftercareSeconds;
    while (now_secs() < until) {
      const auto front = windows_->foreground();
      if (!front || is_users_choice || front->idle_seconds < kRecentInputSeconds || !is_fusion(*front)) return;
      windows_->put_behind(front->hwnd);
      sleep_secs(kAftercareCheckSeconds / real_seconds(1));
    }
  }

  std::unique_ptr<WindowSystem> windows_ = window_system_new();
  double end_;
  bool minimise_;
  std::function<std::vector<std::uint32_t>()> fusion_processes_;
  std::vector<std::uint32_t> pids_;
  double listed_at_ = 0;
  bool fusion_was_in_front_ = false;
  double left_at_ = 0;
  double input_when_left_ = 0;
};

}  // namespace

void start_focus_guard(double seconds, bool minimise, std::function<std::vector<std::uint32_t>()> fusion_processes) {
  std::thread([guard = std::make_shared<FocusGuard>(seconds, minimise, std::move(fusion_processes))] {
    guard->run();
  }).detach();
}

bool user_chose_fusion() { return is_users_choice; }
