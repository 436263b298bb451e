// What the planners of vias share.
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

/// From the arguments of these names, else from the rules of the board and of the net's class. The check ends with one
/// that can't be made.
PlannedVia resolve_via_size(const CheckInput& input, std::string_view net, const std::string& size_arg = "size",
                            const std::string& drill_arg = "drill");

/// The arguments of place_vias.
Json build_place_vias_plan(const std::string& net, const std::vector<Point>& points, const PlannedVia& via);

}  // namespace eda
