// The runs of one simulation: one for each value of a sweep or each draw of a Monte Carlo
// analysis, at each temperature.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/simulation/spice_netlist.h"
#include "core/base/json.h"

struct SimRun {
  std::optional<std::string> label;
  std::vector<std::string> commands;  // for ngspice, before the run
};

/// From `sweep`, `temperatures` and `monteCarlo`, at most `maxRuns`; one plain run without them. Throws Refusal.
std::vector<SimRun> read_runs(const Json& args, const NetlistScan& netlist);

/// Refuses more runs than `maxRuns` allows.
void check_run_count(const Json& args, double runs);
