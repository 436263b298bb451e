// Nets with the pads that they join, each written Designator.Pad.
#pragma once

#include <map>
#include <set>
#include <string>

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

/// Names are ordered by their bytes: R10.1 before R2.1.
using NetMap = std::map<std::string, std::set<std::string>>;

struct SheetNetlist {
  NetMap nets;
  std::set<std::string> pins_without_pad;  // part.gate.pin
};

/// The netlist of a saved schematic. What stands in a module is named after its instance,
/// "AMP1:R1.2" on "AMP1:OUT"; a port joins its net to the one outside.
SheetNetlist sheet_compile_netlist(const lbr::LbrElement& schematic);

/// {"NET": ["U1.3", ...]} as a map, and back.
NetMap read_nets(const Json& nets);
Json nets_json(const NetMap& nets);

/// What differs from the circuit that the caller expects: {net, missing, extra} for the nets
/// that `expect` names, {net, unexpected} for all others.
Json compare_nets(const NetMap& nets, const Json& expect);

}  // namespace designs
