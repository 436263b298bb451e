// JLCPCB's rules for panels, and how close copper comes to the cuts.
#pragma once

#include <optional>
#include <string_view>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/fabrication/panel.h"

namespace eda {

/// Measured to the outline's bounding box, where the cuts of a rectangular board lie.
struct EdgeCopper {
  std::optional<double> clearance;  // rounded; nothing when no copper lies inside
  Json nearest;                     // null likewise
  Json outside = Json::array();     // the first ten points beyond the outline
};
EdgeCopper edge_copper(const BoardModel& board, const Json::Array& pours);

/// {rules: [{rule, ok, detail, advice?}], fits}. `ok` null is a note and breaks nothing; `advice` is true where the fab
/// makes the panel all the same. `unfit_edges` says what of the outline a V-cut can't follow; empty for nothing.
Json vscore_rules(const PanelGrid& grid, const PanelPlan& plan, std::optional<double> thickness,
                  const EdgeCopper& copper, std::size_t vertical_cuts, std::size_t horizontal_cuts,
                  std::string_view unfit_edges);
/// The same for tabs.
Json tab_rules(const PanelGrid& grid, const PanelPlan& plan, const TabLayout& tabs, const EdgeCopper& copper);

}  // namespace eda
