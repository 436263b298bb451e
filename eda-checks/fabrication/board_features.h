// The smallest and largest things on a board that a fab has limits for, and where they are.
#pragma once

#include <optional>

#include "eda-checks/base/board_model.h"

namespace eda {

/// Members `track`, `viaDrill`, `viaDiameter`, `viaAnnularRing`, `padHole`, `padAnnularRing`, `smdPad`, `boardSize`,
/// `largestDrill`, `holeToHoleVia` and `holeToHolePad` with `mm` and `at`, and `counts`. What the board doesn't have is
/// left out. With them come those of `measure_edge`, `copperAtHoles` and `copperAtMilling` (cut_copper.h), and
/// `partsThatMeet`, pairs of which only one can be soldered.
Json measure_board_features(const BoardModel& board, const Json::Array& pours);

/// Adds `silkText` and `silkLine`, the smallest text and the narrowest line of the silkscreen.
void measure_silk(const Json& silk, Json& measured);

/// In mm, of all copper clearance rules whatever they cover. Nothing without such a rule.
std::optional<double> smallest_clearance_rule(const Json::Array& rules);

}  // namespace eda
