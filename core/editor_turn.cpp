#include "core/editor_turn.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <limits>
#include <mutex>
#include <thread>

#include "core/system/clock.h"

namespace {

/// One for the whole process, as there is one Fusion.
class Editor {
 public:
  /// False when others kept it for longer than that.
  bool take(std::string_view verb, bool keeps_design, double patience_seconds) {
    std::unique_lock lock(mutex_);
    if (depth_ > 0 && thread_ == std::this_thread::get_id()) {
      ++depth_;
      return true;
    }
    const std::uint64_t ticket = next_ticket_++;
    queue_.push_back(ticket);  // in the order in which they came, so that nobody waits for ever
    const auto is_next = [&] {
      return depth_ == 0 && queue_.front() == ticket && (!keeps_design || running_changes_ == 0);
    };
    const bool taken = wait(lock, patience_seconds, is_next);
    std::erase(queue_, ticket);
    if (taken) {
      depth_ = 1;
      thread_ = std::this_thread::get_id();
      keeps_design_ = keeps_design;
      holder_ = {std::string(verb), now_secs()};
    }
    changed_.notify_all();
    return taken;
  }

  void give_back() {
    const std::lock_guard lock(mutex_);
    if (--depth_ == 0) changed_.notify_all();
  }

  bool begin_change(double patience_seconds) {
    std::unique_lock lock(mutex_);
    const auto is_free = [&] { return depth_ == 0 || !keeps_design_ || thread_ == std::this_thread::get_id(); };
    const bool free = wait(lock, patience_seconds, is_free);
    if (free) ++running_changes_;
    return free;
  }

  void end_change() {
    const std::lock_guard lock(mutex_);
    --running_changes_;
    changed_.notify_all();
  }

  std::optional<EditorHolder> holder() {
    const std::lock_guard lock(mutex_);
    return depth_ > 0 ? std::optional(holder_) : std::nullopt;
  }

 private:
  template <typename Condition>
  bool wait(std::unique_lock<std::mutex>& lock, double patience_seconds, const Condition& condition) {
    if (patience_seconds == std::numeric_limits<double>::infinity()) {
      changed_.wait(lock, condition);
      return true;
    }
    return changed_.wait_for(lock, std::chrono::duration<double>(real_seconds(patience_seconds)), condition);
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::uint64_t> queue_;
  std::uint64_t next_ticket_ = 0;
  int depth_ = 0;
  int running_changes_ = 0;
  std::thread::id thread_;
  bool keeps_design_ = false;
  EditorHolder holder_;
};

Editor& editor() {
  static Editor editor;
  return editor;
}

}  // namespace

EditorTurn::EditorTurn() { editor().take({}, false, std::numeric_limits<double>::infinity()); }

EditorTurn::~EditorTurn() { editor().give_back(); }

DesignTurn::DesignTurn(std::string_view verb, DesignUse use, double patience_seconds)
    : use_(use),
      is_taken_(use == DesignUse::keeps ? editor().take(verb, true, patience_seconds)
                                        : editor().begin_change(patience_seconds)) {}

DesignTurn::~DesignTurn() {
  if (!is_taken_) return;
  if (use_ == DesignUse::keeps)
    editor().give_back();
  else
    editor().end_change();
}

std::optional<EditorHolder> editor_holder() { return editor().holder(); }
