// The smallest and largest things on a board that a fab has limits for, and where they are.
#pragma once

#include <optional>

#include "eda-checks/base/board_model.h"

namespace eda {

/// Members `track`, `viaDrill`, `viaDiameter`, `viaAnnularRing`, `padHole`,
/// `padAnnularRing`, `smdPad`, `boardSize`, `edgeClearance`, `largestDrill`,
/// `holeToHoleVia`, `holeToHolePad` with `mm` and `at`, and `counts`. What the
/// board doesn't have is left out, and what an open edge doesn't tell. `partsOffBoard` names fitted parts with a pad
/// beside the board, `partsThatMeet` pairs of which only one can be soldered, `copperAtHoles` what is drilled away,
/// `copperAtMilling` what is milled away, `poursAtEdge` the pours that reach its edge. Of `pours`, the copper counts;
/// `poursWithoutCopper` have none, though others were poured.
Json measure_board_features(const BoardModel& board, const Json::Array& pours);

/// In mm, of all copper clearance rules whatever they cover. Nothing without such a rule.
std::optional<double> smallest_clearance_rule(const Json::Array& rules);

}  // namespace eda
