// What the program remembers about Fusion's windows between requests.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/base/json.h"

/// The mutex is held for one look-up or one change, never while the desktop
/// agent or the add-in is asked something.
struct DesktopState {
  struct Controls {
    double read_at;
    std::vector<Json> controls;
  };
  struct Assertion {
    double at;
    std::string text;
  };

  struct Silence {
    int time_outs = 0;  // one after the other
    double until = 0;
    std::string problem;
  };

  struct OpenDialog {
    double seen_at;     // first
    double touched_at;  // by the user, as far as anybody knows; 0 if never
    bool raised_by_program;
  };

  std::mutex mutex;

  // Whose a dialog is, see dialog_owner.h
  std::map<std::int64_t, OpenDialog> open_dialogs;  // every open window of Fusion's, by its handle
  double dialogs_noted_at = 0;
  bool user_was_in_fusion = false;       // at that moment
  double user_in_fusion_at = 0;          // when he was last seen to work there
  std::vector<std::thread::id> at_work;  // this program's threads that work in Fusion now
  double worked_in_fusion_at = 0;        // when the last of them ended
  double dialogs_expected_until = 0;     // see expect_dialogs
  double dialog_announced_until = 0;     // see announce_dialog

  Silence agent_silence;                                  // it isn't asked for windows meanwhile, see windows.cpp
  std::map<std::int64_t, Controls> controls;              // by window, see dialogs.h
  std::map<std::int64_t, unsigned> unknown_save_prompts;  // how often each was seen, see save_prompts.h
  std::deque<Assertion> assertions;                       // see assertions.h
  std::int64_t preferences = 0;                           // Fusion's Preferences, as the program opened them last
  std::int64_t window_with_badge = 0;                     // which says that a program drives Fusion, see driving.h
  std::atomic<bool> task_on_taskbar = false;              // a long task shows its progress there, see taskbar.h
};
