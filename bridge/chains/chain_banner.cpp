/*
 * Queues toasts and lets one thread send them through the host's "activity_banner" step. toast()
 * and hide_later() only change the queue and the deadlines under the mutex and wake that thread;
 * next_payload() picks what goes out next, and the sending happens without the lock. The
 * destructor sleeps until a pending hide is due, sets ending_ and joins.
 */
#include "bridge/chains/chain_banner.h"

#include <algorithm>
#include <chrono>

#include "bridge/chains/chain_host.h"
#include "core/records/run_registry.h"
#include "core/system/clock.h"

namespace {

constexpr double kRepeatSeconds = 10;
constexpr double kHideSeconds = 20;

Json payload_of(const ChainToast& toast) {
  return Json::object({{"action", toast.action},
                       {"title", toast.title},
                       {"detail", toast.detail},
                       {"percent", toast.percent},
                       {"etaSec", toast.eta_seconds ? Json(std::max(0.0, *toast.eta_seconds)) : Json()},
                       {"tone", toast.tone}});
}

}  // namespace

ChainBanner::ChainBanner(ChainHost& host, std::string run_id)
    : host_(host), run_id_(std::move(run_id)), sender_([this] {
        while (const std::optional<Json> payload = next_payload()) host_.run_step("activity_banner", *payload, 20);
      }) {}

ChainBanner::~ChainBanner() {
  double hide_at = 0;
  {
    const std::lock_guard lock(mutex_);
    hide_at = hide_at_.value_or(0);
  }
  sleep_secs(hide_at - now_secs());
  {
    const std::lock_guard lock(mutex_);
    ending_ = true;
  }
  changed_.notify_one();
  sender_.join();
}

void ChainBanner::toast(const ChainToast& toast) {
  const std::lock_guard lock(mutex_);
  // Only updates are dropped; a "show" that still waits keeps its place before the new toast.
  std::erase_if(waiting_, [](const Json& older) { return older["action"] == Json("update"); });
  repeated_ = waiting_.emplace_back(payload_of(toast));
  repeated_->set("action", "update");
  repeat_at_ = now_secs() + kRepeatSeconds;
  changed_.notify_one();
}

void ChainBanner::hide_later() {
  const std::lock_guard lock(mutex_);
  hide_at_ = now_secs() + kHideSeconds;
  // Otherwise the old toast could go on being repeated after the hide.
  repeated_.reset();
  changed_.notify_one();
}

std::optional<Json> ChainBanner::next_payload() {
  std::unique_lock lock(mutex_);
  while (waiting_.empty()) {
    const double now = now_secs();
    if (hide_at_ && (now >= *hide_at_ || ending_)) {
      hide_at_.reset();
      return payload_of({.action = "hide"});
    }
    if (ending_) return std::nullopt;
    if (now >= repeat_at_) {
      // Moved on even when nothing is repeated, or the wake time would stay in the past and the
      // loop would spin.
      repeat_at_ = now + kRepeatSeconds;
      if (repeated_ && run_is_in_flight()) return repeated_;
    }
    // With a repeat due at 105 and a hide at 120, it wakes at 105, 115 and 120.
    const double wake_at = std::min(repeat_at_, hide_at_.value_or(repeat_at_));
    changed_.wait_for(lock, std::chrono::duration<double>(real_seconds(wake_at - now)));
  }
  Json payload = std::move(waiting_.front());
  waiting_.pop_front();
  return payload;
}

bool ChainBanner::run_is_in_flight() const {
  const Json run = prove_runs_load(host_.os())[run_id_];
  return run.is_object() && !run_is_over(run);
}
