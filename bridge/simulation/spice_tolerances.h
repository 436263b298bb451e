// Monte Carlo runs: the values of resistors, capacitors and inductors, drawn within their tolerances.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "bridge/simulation/spice_runs.h"

/// One run for each of `monteCarlo.runs`. The same seed gives the same values. Throws Refusal.
std::vector<SimRun> monte_carlo_runs(const Json& monte_carlo, const NetlistScan& netlist);

/// 4.7k, 10u, 1meg, 100nF; nothing for expressions and parameters.
std::optional<double> spice_value(std::string_view text);
