// What the program remembers about the life of Fusion's process between requests.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The mutex is held for one look-up or one change, never while somebody
/// outside is asked something.
struct LifecycleState {
  struct Silence {
    double since = 0;        // 0 while Fusion gives no cause for doubt
    double awake_since = 0;  // the same moment by awake_secs()
    std::vector<std::uint32_t> pids;
  };

  std::mutex mutex;
  double busy_noted_at = 0;                 // the last ledger line about a busy add-in, see probes.h
  Silence silence;                          // see hang.h
  double restarted_itself_at = 0;           // the last automatic restart for the add-in, see preflight_gate.h
  std::atomic<double> ended_fusion_at = 0;  // when the program last did; else the user has, or it crashed
  std::map<const HandlerContext*, double> answers_due;  // by request, see core/answer_due.h
  std::optional<Json> user;                             // {"user", "userId"} of the running Fusion, see healing.cpp

  /// Held while Fusion is started, so that requests at the same time don't start
  /// it twice. Whoever decides on a start holds it already when `handle_start` takes it.
  std::recursive_timed_mutex starting;

  std::mutex looking_after_silence;  // see hung_fusion.h

  std::atomic<bool> fetching_user = false;
  std::atomic<bool> showing_launch = false;  // see launch_progress.h
  std::atomic<bool> restarting = false;      // see restart.h
};
