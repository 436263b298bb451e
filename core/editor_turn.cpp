#include "core/editor_turn.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <limits>
#include <map>
#include <mutex>
#include <thread>

#include "core/system/clock.h"

namespace {

/// One for the whole process, as there is one Fusion.
class Editor {
 public:
  /// Waits so long at most; whether that was enough.
  bool take(std::string_view verb, bool keeps_design, double patience_seconds) {
    std::unique_lock lock(mutex_);
    if (is_taken_by_this_thread()) {
      ++depth_;
      return true;
    }
    const std::uint64_t ticket = next_ticket_++;
    queue_.push_back({ticket, keeps_design});
    const auto is_next = [&] {
      return depth_ == 0 && queue_.front().ticket == ticket && (!keeps_design || changes_.empty());
    };
    const bool taken = wait(lock, patience_seconds, is_next);
    std::erase_if(queue_, [&](const Waiting& waiting) { return waiting.ticket == ticket; });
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

  /// Waits so long at most; whether that was enough.
  bool begin_change(const DesignTurn* turn, std::string_view verb, double patience_seconds) {
    std::unique_lock lock(mutex_);
    const auto is_free = [&] {
      if (depth_ > 0) return !keeps_design_ || is_taken_by_this_thread();
      // Who waits to keep a design comes first: else one change after the other would go before him.
      return queue_.empty() || !queue_.front().keeps_design;
    };
    const bool is_taken = wait(lock, patience_seconds, is_free);
    if (is_taken) changes_[turn] = {std::string(verb), now_secs()};
    return is_taken;
  }

  void end_change(const DesignTurn* turn) {
    const std::lock_guard lock(mutex_);
    changes_.erase(turn);
    changed_.notify_all();
  }

  std::optional<EditorHolder> holder() {
    const std::lock_guard lock(mutex_);
    if (depth_ > 0) return holder_;
    const auto longest = std::ranges::min_element(changes_, {}, [](const auto& change) { return change.second.since; });
    return longest == changes_.end() ? std::nullopt : std::optional(longest->second);
  }

 private:
  struct Waiting {
    std::uint64_t ticket;
    bool keeps_design;
  };

  bool is_taken_by_this_thread() const { return depth_ > 0 && thread_ == std::this_thread::get_id(); }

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
  std::deque<Waiting> queue_;                          // for the editor, in the order in which they came
  std::map<const DesignTurn*, EditorHolder> changes_;  // that go on now
  std::uint64_t next_ticket_ = 0;
  int depth_ = 0;           // 0 while the editor is free; more than 1 when its thread has taken it again
  std::thread::id thread_;  // that has taken it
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
                                        : editor().begin_change(this, verb, patience_seconds)) {}

DesignTurn::~DesignTurn() {
  if (!is_taken_) return;
  if (use_ == DesignUse::keeps)
    editor().give_back();
  else
    editor().end_change(this);
}

std::optional<EditorHolder> editor_holder() { return editor().holder(); }
