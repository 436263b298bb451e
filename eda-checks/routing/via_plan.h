// What the planners of thermal vias and via fences share.
#pragma once

#include <string>
#include <vector>

#include "eda-checks/base/check_input.h"
#include "eda-checks/base/geometry.h"

namespace eda {

struct PlannedVia {
  double size, drill;  // mm
  std::string from;    // who said so

  /// {sizeMm, drillMm, from}
  Json record() const;
};

/// From the arguments `size` and `drill`, else from the board's rules.
PlannedVia resolve_via_size(const CheckInput& input);
/// The check ends with one that can't be made.
void require_size(const PlannedVia& via);

/// The arguments of place_vias.
Json build_place_vias_plan(const std::string& net, const std::vector<Point>& points, const PlannedVia& via);

}  // namespace eda
