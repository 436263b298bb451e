// The board's copper as pieces that planned copper keeps clear of.
#pragma once

#include <climits>
#include <string>
#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/check_input.h"

namespace eda {

/// The layer of copper that goes through the whole board.
inline constexpr NameId kEveryLayer = INT_MAX;

/// The clearance of planned copper: the board's own, or `fallback` when its rules
/// tell none. A caller can only raise it, as `clearanceMm` or `clearance`.
double planned_clearance(const CheckInput& input, double fallback);

struct RouteObstacle {
  enum Kind { kPad, kTrack, kArc, kVia, kDrawn };

  Kind kind;
  const BoardRecord* record;  // of the board's list of this kind
  NameId net, layer;
  CopperShape shape;
};

/// All pieces of these kinds, kind by kind. Pours and the lines of their hatching are
/// none: they give way when they are poured again. A hole counts as copper where it is larger than its pad.
std::vector<RouteObstacle> board_copper(const BoardModel& board, const std::vector<RouteObstacle::Kind>& kinds);

/// A pad's label, else "track", "via" or "copper".
std::string obstacle_label(const BoardModel& board, const RouteObstacle& obstacle);

/// Finds the pieces near planned copper. Distances are from the planned
/// copper's centre line, so they include half its width.
class RouteObstacles {
 public:
  explicit RouteObstacles(std::vector<RouteObstacle> obstacles);

  /// Whether the segment a-b on `layer` keeps `distance` from every piece there.
  /// On `kEveryLayer` that is every piece.
  bool segment_clear_of_copper(NameId layer, Point a, Point b, double distance) const;
  /// The pieces on `layer` whose bounds touch `area`, in their order.
  std::vector<const RouteObstacle*> near(NameId layer, const Box& area) const;

 private:
  std::vector<RouteObstacle> obstacles_;
  BoxIndex index_;
};

}  // namespace eda
