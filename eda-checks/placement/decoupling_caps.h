// Which capacitors decouple an IC, and which are too far from it.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/parts.h"

namespace eda {

struct DecouplingCaps {
  std::vector<std::string> caps;    // in designator order, as the caller or the board writes them
  std::vector<NameId> nets;         // that they may serve
  std::vector<NameId> supply_nets;  // of the IC, by name
  Json left_out = Json::array();    // capacitors that look like it but were not taken, with the reason
};

/// `caps` is the caller's list. Anything but a list leaves the choice to the board:
/// capacitors from ground to a supply of the IC that are not nearer to another IC.
DecouplingCaps select_decoupling_caps(const BoardModel& board, const PartMap& parts, PartMap::const_iterator ic,
                                      const std::optional<std::vector<std::string>>& caps);

/// The capacitors between a supply and ground that are more than `limit` mm from the nearest pin of an IC on that
/// supply:
/// [{ref, net, nearestPin, distanceMm}].
Json far_decoupling(const BoardModel& board, const std::vector<PartBox>& parts, double limit);

}  // namespace eda
