// What a net's name tells.
//
// The tests look alike and differ on purpose; tests/eda-checks/base/net_names_test.cpp
// shows where. The reviews and the placement score use the exact ones, the
// placement planners the generous ones.
#pragma once

#include <string_view>

namespace eda {

/// Exactly a known ground (GND, 0V, VSS, AGND ...), GND_... or ..._GND. ASCII case is ignored.
bool is_ground_net(std::string_view net);
/// Anything with GND in it, VSS..., 0V and ..._VSS, without leading "/".
bool is_ground_name(std::string_view net);

/// Named like a supply after its last "/": +..., -5V, VCC..., 3V3. True for 0V
/// too, so ask for ground first.
bool is_power_net(std::string_view net);
/// Named like a supply (+..., V..., ...PWR..., P3V3), or with at least two
/// decoupling capacitors to ground.
bool is_supply_name(std::string_view net, int capacitor_count);

/// P0.26, PA10, IO25: designers label a controller's ports so, also those that they don't use.
bool is_port_name(std::string_view net);

}  // namespace eda
