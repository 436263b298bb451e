// The numbers that planners take from the board's design rules. The rules
// come from different tools: some name kind and value, others write descriptors.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "core/base/json.h"

namespace eda {

struct RuleClearance {
  double mm;
  bool whole_board;
};
/// Copper clearances of the enabled rules, in rule order.
std::vector<RuleClearance> rules_clearances(const Json::Array& rules);

/// The largest clearance that covers the whole board, else the smallest of all.
/// Nothing when no rule tells one: the caller has its own default.
std::optional<double> rules_clearance_mm(const Json::Array& rules);

struct ViaSize {
  double size, drill;  // mm
};
std::optional<ViaSize> rules_via_size(const Json::Array& rules);

/// The preferred track width, or the least one. Nothing when no rule tells one.
std::optional<double> rules_width_mm(const Json::Array& rules);

/// The least value that a rule of this kind allows, such as "width" or "hole size"; 0 when none tells one.
double least_allowed_mm(const Json::Array& rules, std::string_view kind);

}  // namespace eda
