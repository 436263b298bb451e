// SVG path data as absolute moves, lines, cubic curves and closes.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

struct SvgSegment {
  enum Kind { move, line, cubic, close } kind;
  Point to;
  Point control1, control2;  // of a cubic curve
};

/// Quadratic curves and elliptical arcs arrive as cubic curves. Nothing, and the
/// first fault in `problem`, when the text is no path data.
std::optional<std::vector<SvgSegment>> svg_path_segments(std::string_view text, std::string& problem);

}  // namespace eda
