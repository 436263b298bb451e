// The rules of the board review. Each is a function from the data to its
// findings, in the order of the data; `board_review.cpp` has the table of them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/base/severity.h"

namespace eda {

/// What the rules judge, read once.
struct ReviewData {
  const BoardModel& board;
  std::vector<const Component*> placed;  // those with pads, in board order
  ByName<std::vector<const Pad*>> pads;  // of each part
  const Json::Array* sheet_parts;        // null: missing
  const Json::Array& design_rules;
  std::vector<std::string> always_checked;  // kinds of design rules that need no record
  double grid_mm, edge_mm;
};

struct CheckFinding {
  std::string subject;  // a designator, net or design rule
  std::string message;
  std::optional<Severity> severity = {};  // where it isn't the rule's own
  Json missing = {};                      // names of what the part lacks
};
using CheckFindings = std::vector<CheckFinding>;

// component_rules.cpp
CheckFindings placeholder_values(const ReviewData& data);
CheckFindings single_pin_nets(const ReviewData& data);
CheckFindings off_grid_components(const ReviewData& data);
CheckFindings duplicate_designators(const ReviewData& data);
CheckFindings components_outside_board_outline(const ReviewData& data);
CheckFindings components_near_board_edge(const ReviewData& data);
CheckFindings components_without_footprint(const ReviewData& data);

// sheet_part_rules.cpp
CheckFindings vendor_part_numbers(const ReviewData& data);
CheckFindings missing_datasheets(const ReviewData& data);
CheckFindings schematic_placeholder_values(const ReviewData& data);

// design_rule_rules.cpp
CheckFindings disabled_design_rules(const ReviewData& data);
CheckFindings missing_critical_rules(const ReviewData& data);
CheckFindings duplicate_rule_priority(const ReviewData& data);

/// Whether a value was never filled in: TBD, n/a, ? and the like. An empty one isn't.
bool is_placeholder(std::string_view value);

}  // namespace eda
