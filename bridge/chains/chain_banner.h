// A run's progress in the banner of Fusion's palette. One thread sends the toasts, so the
// run never waits for one and they arrive in their order. While the run is in flight it repeats
// the last one every ten seconds, which keeps the banner up during long silent steps.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "core/base/json.h"

class ChainHost;

struct ChainToast {
  std::string action = "update";  // or "show"
  std::string title = {};
  std::string detail = {};
  std::optional<double> percent = {};
  std::optional<double> eta_seconds = {};
  std::string tone = "working";  // or "done", "failed"
};

class ChainBanner {
 public:
  ChainBanner(ChainHost& host, std::string run_id);
  /// Waits until everything is sent, a delayed hide included.
  ~ChainBanner();

  /// Returns at once. An update that still waits for a slow Fusion is dropped for the newer one.
  void toast(const ChainToast& toast);
  /// Hides the banner in twenty seconds.
  void hide_later();

 private:
  /// Waits until there is something to send; nothing at the end.
  std::optional<Json> next_payload();
  bool run_is_in_flight() const;

  ChainHost& host_;
  const std::string run_id_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Json> waiting_;
  std::optional<Json> repeated_;
  double repeat_at_ = 0;
  std::optional<double> hide_at_;
  bool ending_ = false;

  std::thread sender_;
};
