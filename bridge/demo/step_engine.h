// The walk through a tour's plan. Between two steps it obeys the remote (stop, pause,
// next, back); around each it keeps the record's progress and the timing samples.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "bridge/demo/demo_run.h"

class DemoPanel;

/// How a step's work ended. What went wrong without ending the tour stands in the record.
struct DemoStepEnd {
  std::optional<std::string> error = {};  // ends the tour
  bool worked = true;                     // false: it had nothing to work on, and its time says nothing
};

using DemoStepWork = std::function<DemoStepEnd(DemoRun&, const DemoStep&)>;

/// Nothing when the plan is through, else why the tour ended. `panel` may be null.
std::optional<std::string> demo_run_steps(DemoRun& run, const DemoStepWork& work, DemoPanel* panel);
