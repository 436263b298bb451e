// The values of parts, as people write them: 4k7, 100n, 10uF/50V.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace eda {

/// Farads from a value text such as 100n, 4u7 or 10uF/50V. Nothing without a unit letter.
std::optional<double> parse_capacitance(std::string_view value);
/// The number in any part's value: 4700 from 4k7, 100 from 100R, 1e-7 from 100nF.
std::optional<double> value_amount(std::string_view value);
/// Whether two of the values are surely not the same. "100n" and "0.1uF" are, and texts may be.
bool amounts_differ(const std::vector<std::string>& values);
/// Whether one of them says no more than the other, as 0.1uF and "100 nF 50V", 3.3V and AP2112K-3.3V.
bool values_meet(std::string_view one, std::string_view other);
/// Whether two of the texts name different types, as AMS1117-3.3 and AMS1117-5.0, MMBT3904 and 2N7002. A type may be
/// the beginning of another, and what tells only packings or makers apart doesn't count: LM358 and LM358DR2G, 2N3904
/// and MMBT3904.
bool types_differ(const std::vector<std::string>& texts);
/// 4.7u, 470n, 22p
std::string format_capacitance(double farads);

}  // namespace eda
