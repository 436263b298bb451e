// Points of the board's copper with how far it reaches around them: enough to tell
// how close copper comes to the board's edge, and where.
#pragma once

#include <optional>
#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

struct CopperPoint {
  Point at;
  const char* kind;  // "track", "arc", "via", "pad" or "pour"
  const Json* record;
  double reach = 0;                // mm
  std::optional<Box> bounds = {};  // of a pad, which may be long and narrow
};

/// Ends of tracks, points along arcs, vias, pads, and corners of pours: of
/// their copper where `pours` has it, else of the edge as drawn.
std::vector<CopperPoint> copper_points(const BoardModel& board, const Json::Array& pours);

/// {track: "GND", layer: "F.Cu", at: [x, y]} or {pad: "U1.2", at: [x, y]}
Json copper_point_json(const CopperPoint& point);

}  // namespace eda
