// What a net's name tells, and the values of parts.
//
// The tests look alike and differ on purpose; tests/eda-checks/base/net_names_test.cpp
// shows where. The reviews and the placement score use the exact ones, the
// placement planners the generous ones.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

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

/// Farads from a value text such as 100n, 4u7 or 10uF/50V. Nothing without a unit letter.
std::optional<double> parse_capacitance(std::string_view value);
/// Ohms from 4k7, 100R, 22 or 0; of other parts the amount, such as 1e-7 from 100nF.
std::optional<double> parse_resistance(std::string_view value);
/// Whether two of the values are surely not the same. "100n" and "0.1uF" are, and texts may be.
bool amounts_differ(const std::vector<std::string>& values);
/// 4.7u, 470n, 22p
std::string format_capacitance(double farads);

}  // namespace eda
