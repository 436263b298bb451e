// The fixed script of pointer sweeps and view moves for each beat of the tour. Pure data.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "bridge/show/placed_parts.h"
#include "core/base/json.h"

struct ChoreographyStep {
  std::string label;
  /// {"action": "sweep", "path": [[fx, fy], …]} in fractions of the window, or arguments of the verb `view`.
  Json action;
};

/// Empty for a beat without motion. Only "board3d" looks at the parts and the
/// board's name: it closes in on the board's controller.
std::vector<ChoreographyStep> tour_choreography(std::string_view beat, const std::vector<TourPart>& parts,
                                                std::string_view board_name);
