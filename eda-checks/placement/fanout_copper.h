// The copper that a fan-out plan adds, held against the copper that is there.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/base/box_index.h"

namespace eda {

/// A stub lies on the part's side, a via goes through every layer.
struct PlannedPiece {
  std::string from;  // the pad that it serves: U1.12
  NameId net;        // above 0
  bool is_via;
  CopperShape shape;
};

struct BoardPiece {
  CopperShape shape;
  NameId net;    // above 0
  NameId layer;  // below 1 for a via
  const char* what;
};

struct BoardPieces {
  std::vector<BoardPiece> pieces;
  BoxIndex index;  // their bounds
};

struct HoleDisc {
  Point at;
  double radius;
};

/// Tracks, arcs (as chords) and vias that belong to a net.
BoardPieces collect_board_pieces(const BoardModel& board);
std::vector<HoleDisc> collect_hole_discs(const BoardModel& board);

/// Whether copper of the pad's own net touches it.
bool is_pad_routed(const Pad& pad, NameId side_layer, const BoardPieces& copper);

struct FanoutReview {
  Json conflicts = Json::array();
  std::optional<double> least_via_to_pad;  // mm, to pads of other nets
  Json crossed_pours = Json::array();
};
FanoutReview review_fanout_plan(const std::vector<PlannedPiece>& planned, const BoardPieces& copper,
                                const BoardModel& board, const std::string& side_layer, double clearance);

}  // namespace eda
