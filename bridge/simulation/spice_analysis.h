// The one analysis that a simulation runs, and what it reports of it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "bridge/simulation/spice_netlist.h"
#include "core/base/json.h"

struct Analysis {
  std::string line;  // as the deck has it
  std::string kind;  // "ac", "tran" ...

  bool is_ac() const { return kind == "ac"; }
  bool is_noise() const { return kind == "noise"; }
  /// Gives a gain and impedances, and no voltage of any net.
  bool is_transfer() const { return kind == "tf"; }
};
/// From the verb's `analysis`, else the netlist's own first one, else ".op". Throws Refusal.
Analysis read_analysis(const Json& analysis, const NetlistScan& netlist);

struct ProbeSpec {
  std::string label;     // V(OUT)
  std::string vector;    // v(out), as ngspice's commands take it
  std::string tap = {};  // a line for the circuit that `vector` stands on, if any
};
/// From the verb's `probes`, else the first `maxProbes` nets; `missing` gets those that can't be probed.
std::vector<ProbeSpec> read_probes(const Json& args, const NetlistScan& netlist, Json& missing);
/// What wrdata writes of the probes: one column each, for an AC analysis two, dB and radians.
std::string wrdata_vectors(const std::vector<ProbeSpec>& probes, bool ac);

/// A name as ngspice's commands take it. To them "$" begins a variable, so it stands in a variable of its own.
std::string command_name(std::string_view name);
inline constexpr std::string_view kDollar = "{$dollar}";
inline constexpr std::string_view kSetDollar = "set dollar = '$'\n";
