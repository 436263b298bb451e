// Track widths for a target impedance: closed formulas and a search over the width.
// Lengths are millimetres, impedances ohms.
#pragma once

#include <optional>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/copper/stackup.h"

namespace eda {

struct ImpedanceTargets {
  std::optional<double> z0;    // of a single track
  std::optional<double> diff;  // of a pair
  std::optional<double> gap;   // between the pair's tracks; without one it equals their width
};

/// One answer for each layer, in order: its model and the widths that meet the
/// targets (`width`, `z0`; `diffWidth`, `diffGap`, `zdiff`, `diffZ0`), or for a
/// target that no width meets `z0Error` or `diffError`. A layer without a
/// dielectric beside it has `error`.
Json::Array solve_layer_widths(const std::vector<StackLayer>& layers, const ImpedanceTargets& targets);

/// A track of width w and thickness t at height h over a plane.
double microstrip_z0(double w, double h, double t, double er);
/// A track between two planes, at distances h1 and h2 from them.
double stripline_z0(double w, double h1, double h2, double t, double er);

}  // namespace eda
