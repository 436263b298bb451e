// The copper that a fan-out plan adds, held against the copper that is there.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/copper.h"

namespace eda {

/// A stub lies on the part's side, a via goes through every layer.
struct PlannedPiece {
  std::string from;  // the pad that it serves: U1.12
  NameId net;        // above 0
  bool is_via;
  CopperShape shape;
};

struct HoleDisc {
  Point at;
  double radius;  // of the copper round it
};
std::vector<HoleDisc> collect_hole_discs(const BoardModel& board);

/// Whether a track or a via of the pad's own net touches it.
bool is_pad_routed(const Pad& pad, NameId side_layer, const CopperIndex& copper);

struct FanoutReview {
  Json conflicts = Json::array();
  std::optional<double> least_via_to_pad;  // mm, to pads of other nets
  Json crossed_pours = Json::array();
};
/// `rings` are those of every planned via.
FanoutReview review_fanout_plan(const std::vector<PlannedPiece>& planned, const ViaRings& rings,
                                const CopperIndex& copper, const BoardModel& board, const std::string& side_layer);

}  // namespace eda
