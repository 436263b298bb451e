#include "eda-checks/base/net_names.h"

#include <algorithm>
#include <array>
#include <cctype>

#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

constexpr std::array<std::string_view, 8> kGroundNames{"GND", "0V", "VSS", "AGND", "DGND", "PGND", "GNDA", "GNDD"};
constexpr std::array<std::string_view, 15> kSupplyPrefixes{
    "VCC", "VDD", "VBUS", "VBAT", "VIN", "VSYS", "VREF", "VIO", "VAA", "AVDD", "DVDD", "IOVDD", "VMOT", "VOUT", "VREG"};
constexpr std::array<std::string_view, 7> kSupplyWords{"VCC", "VDD", "VBAT", "VIN", "VBUS", "PWR", "SUPPLY"};

bool is_digit(char c) { return c >= '0' && c <= '9'; }

std::string_view without_leading(std::string_view text, char c) {
  return text.substr(std::min(text.find_first_not_of(c), text.size()));
}

std::string_view without_trailing(std::string_view text, char c) {
  return text.substr(0, text.find_last_not_of(c) + 1);
}

/// 3V3, 5V, V3V3
bool is_voltage(std::string_view name) {
  name = without_leading(name, 'V');
  const std::size_t digits = std::min(name.find_first_not_of("0123456789"), name.size());
  return digits > 0 && digits < name.size() && name[digits] == 'V';
}

bool has_digit_before_v(std::string_view name) {
  for (std::size_t i = 1; i < name.size(); ++i) {
    if (name[i] == 'V' && is_digit(name[i - 1])) return true;
  }
  return false;
}

std::optional<double> unit_factor(char letter) {
  switch (letter) {
    case 'm': return 1e-3;
    case 'u': return 1e-6;
    case 'n': return 1e-9;
    case 'p': return 1e-12;
    default: return std::nullopt;
  }
}

}  // namespace

bool is_ground_net(std::string_view net) {
  const std::string name = ascii_upper(net);
  return std::find(kGroundNames.begin(), kGroundNames.end(), name) != kGroundNames.end() || name.starts_with("GND_") ||
         name.ends_with("_GND");
}

bool is_ground_name(std::string_view net) {
  const std::string name = upper(without_leading(net, '/'));
  return contains(name, "GND") || name.starts_with("VSS") || name == "0V" || name.ends_with("_VSS");
}

bool is_power_net(std::string_view net) {
  const std::string name = ascii_upper(net.substr(net.rfind('/') + 1));  // npos + 1 is 0: the whole name
  if (name.starts_with('+')) return true;
  if (name.size() > 1 && name[0] == '-' && is_digit(name[1])) return true;
  return std::any_of(kSupplyPrefixes.begin(), kSupplyPrefixes.end(),
                     [&](std::string_view prefix) { return name.starts_with(prefix); }) ||
         is_voltage(name);
}

bool is_supply_name(std::string_view net, int capacitor_count) {
  const std::string name = upper(without_leading(net, '/'));
  return name.starts_with('+') || name.starts_with('V') ||
         std::any_of(kSupplyWords.begin(), kSupplyWords.end(),
                     [&](std::string_view word) { return contains(name, word); }) ||
         has_digit_before_v(name) || capacitor_count >= 2;
}

std::optional<double> parse_capacitance(std::string_view value) {
  std::string text(trim(value));
  text = ascii_lower(replace_all(replace_all(text, "\u00b5", "u"), "\u03bc", "u"));
  const std::string_view amount = without_trailing(std::string_view(text).substr(0, text.find_first_of(" /,")), 'f');

  std::string number;
  std::optional<double> factor;
  for (const char c : amount) {
    if (is_digit(c) || c == '.') {
      number += c;
    } else if (!factor && (factor = unit_factor(c))) {
      if (!contains(number, ".")) number += '.';  // 4u7 is 4.7 micro
    } else {
      return std::nullopt;
    }
  }
  if (!factor) return std::nullopt;
  const std::optional<double> parsed = parse_number(without_trailing(number, '.'));
  if (!parsed) return std::nullopt;
  return *parsed * *factor;
}

std::string format_capacitance(double farads) {
  if (farads >= 1e-6) return plain_number_text(round_to(farads / 1e-6, 3)) + "u";
  if (farads >= 1e-9) return plain_number_text(round_to(farads / 1e-9, 3)) + "n";
  return plain_number_text(round_to(farads / 1e-12, 3)) + "p";
}

}  // namespace eda
