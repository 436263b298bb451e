/*
 * Sorts nets into grounds, supplies and controller ports by the spelling of their names. Each test
 * first brings the name to upper case or matches without regard to case, then compares it with
 * fixed words, prefixes and patterns. The strict and the generous tests share the helpers but not
 * their word lists, so a change to one list leaves the other tests as they are.
 */
#include "eda-checks/base/net_names.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "core/base/text.h"

namespace eda {
namespace {

constexpr std::array<std::string_view, 8> kGroundNames{"GND", "0V", "VSS", "AGND", "DGND", "PGND", "GNDA", "GNDD"};
constexpr std::array<std::string_view, 15> kSupplyPrefixes{
    "VCC", "VDD", "VBUS", "VBAT", "VIN", "VSYS", "VREF", "VIO", "VAA", "AVDD", "DVDD", "IOVDD", "VMOT", "VOUT", "VREG"};
constexpr std::array<std::string_view, 7> kSupplyWords{"VCC", "VDD", "VBAT", "VIN", "VBUS", "PWR", "SUPPLY"};

bool is_digit(char c) { return c >= '0' && c <= '9'; }

std::string_view without_leading(std::string_view text, char c) {
  // A text of nothing but `c` gives npos, which min turns into the size, so the result is empty
  // instead of an exception.
  return text.substr(std::min(text.find_first_not_of(c), text.size()));
}

/// 3V3, 3.3V, V3V3, P3V3, 3V3/2.4A
bool begins_with_voltage(std::string_view name) {
  static const RE2 voltage(R"((?i)^(?:V*|P)\d+(?:\.\d+)?V)");
  return RE2::PartialMatch(name, voltage);
}

bool has_digit_before_v(std::string_view name) {
  // Starts at 1 because each V is judged by the character before it; P3V3 passes, VREF doesn't.
  // The name must be in upper case.
  for (std::size_t i = 1; i < name.size(); ++i) {
    if (name[i] == 'V' && is_digit(name[i - 1])) return true;
  }
  return false;
}

}  // namespace

bool is_ground_net(std::string_view net) {
  const std::string name = ascii_upper(net);
  return std::ranges::find(kGroundNames, name) != kGroundNames.end() || name.starts_with("GND_") ||
         name.ends_with("_GND");
}

bool is_ground_name(std::string_view net) {
  const std::string name = upper(without_leading(net, '/'));
  return contains(name, "GND") || name.starts_with("VSS") || name == "0V" || name.ends_with("_VSS");
}

bool is_power_net(std::string_view net) {
  const std::string name = ascii_upper(net.substr(net.rfind('/') + 1));  // npos + 1 is 0: the whole name
  if (name.starts_with('+')) return true;
  // The digit tells a negative voltage from a mere sign: -5V passes, -RESET doesn't.
  if (name.size() > 1 && name[0] == '-' && is_digit(name[1])) return true;
  // The whole net is tried too, because a slash may belong to a rating: 3V3/2.4A leaves only 2.4A
  // after its last slash.
  return std::ranges::any_of(kSupplyPrefixes, [&](std::string_view prefix) { return name.starts_with(prefix); }) ||
         begins_with_voltage(name) || begins_with_voltage(net);
}

bool is_supply_name(std::string_view net, int capacitor_count) {
  const std::string name = upper(without_leading(net, '/'));
  // VSS and 0V pass here as well, so a caller must rule out grounds first.
  return name.starts_with('+') || name.starts_with('V') ||
         std::ranges::any_of(kSupplyWords, [&](std::string_view word) { return contains(name, word); }) ||
         has_digit_before_v(name) || capacitor_count >= 2;
}

bool is_port_name(std::string_view net) {
  // The whole name must fit: PA10 does, PA10_LED doesn't.
  static const RE2 names(R"((?i)P\d+[._]\d+|P[A-K]\d+|(?:GP)?IO_?\d+)");
  return RE2::FullMatch(net, names);
}

}  // namespace eda
