// What is wrong with a board that is about to be made. It is worded here alone, from what the checks have measured, for
// all who tell it: the order, the manufacturing set and the board report.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/severity.h"

namespace eda {

struct FaultKind {
  std::string_view check;
  /// An error is certain: the board can't be made, or isn't the one that is meant. A person judges warnings.
  Severity severity;
  std::string_view message, hint = {};
};
/// {check, severity, message, at, hint}; the last two only where there is one. The message has the values in its {}.
Json board_fault(const FaultKind& kind, std::initializer_list<std::string_view> values, const Json& at = {});

/// The first few of them, and how many more there are.
std::string some_of(const std::vector<std::string>& texts, std::string_view between);

/// Of the design rule check's answer. `limits` are the fab's: a gap that keeps them only breaks the designer's rule.
Json::Array rule_faults(const Json& drc, const Json& limits);
/// Of the board module's "routing_state": what isn't joined.
Json::Array connection_faults(const Json& state);
/// Of the board itself: its edge, the openings of its pads, and what `measure_board_features` has found.
Json::Array feature_faults(const Json& board, const Json& measured);
/// Of the comparison with the schematic; `compared` is false where there was none.
Json::Array comparison_faults(const Json& compared);
/// Of the bill's `checks`: parts that would be fitted in place of others, or not be soldered.
Json::Array bill_faults(const Json& checks);

}  // namespace eda
