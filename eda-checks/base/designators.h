// Designators: their letters, their natural order (R2 before R10) and filters by them.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace eda {

/// The leading ASCII letters in upper case: C for c12, "" for 3V3.
std::string designator_prefix(std::string_view ref);

struct DesignatorKey {
  std::string prefix;  // up to the first digit, in upper case
  std::uint64_t number = 0;
  std::string rest;

  auto operator<=>(const DesignatorKey&) const = default;
};
DesignatorKey designator_key(std::string_view ref);

/// r1 and R1 are equal: neither is less, and neither is after the other.
bool designator_less(std::string_view a, std::string_view b);
bool designator_not_after(std::string_view a, std::string_view b);

/// Whether a caller's list of designators lets this one pass: ASCII case is
/// ignored, no list lets every one pass, an empty list none.
bool refs_filter_hits(const std::optional<std::vector<std::string>>& filter, std::string_view ref);

}  // namespace eda
