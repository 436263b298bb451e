// Tidying a whole library.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The box around an `smd`, its turn taken into account, in millimetres.
struct LbrSmdLand {
  std::string name;
  double x = 0, y = 0;  // the middle
  double half_width = 0, half_height = 0;

  bool contains(double at_x, double at_y) const;
};
std::vector<LbrSmdLand> lbr_smd_geometry(const LbrElements& footprint);

/// Makes a plated pad of every hole, of `footprint` only when it is given. A hole in
/// an SMD land, such as a heat-sink via, joins the land's net in every device. Answers
/// {"holes", "plated", "fixed", "joinedToLands", "note"}. Throws LbrError when there is
/// no such footprint.
Json lbr_plate_vias(LbrElement& root, const std::optional<std::string>& footprint);

/// Removes components without a device, then symbols and footprints that draw nothing
/// and that nobody uses. Answers {"removed", "items"}.
Json lbr_cleanup(LbrElement& root);

}  // namespace lbr
