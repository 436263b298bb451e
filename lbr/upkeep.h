// Tidying a whole library.
#pragma once

#include <optional>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Makes a plated pad of every hole, of `footprint` only when it is given. A hole in
/// an SMD land, such as a heat-sink via, joins the land's net in every device. Answers
/// {"holes", "plated", "fixed", "joinedToLands", "notPlated", "note"}; `notPlated` tells of footprints that stay as
/// they are since a plated hole would touch another pad. Throws LbrError when that is `footprint`, and when there is no
/// such one.
Json lbr_plate_vias(LbrElement& root, const std::optional<std::string>& footprint);

/// Removes components without a device, then symbols and footprints that draw nothing
/// and that nobody uses. Answers {"removed", "items"}.
Json lbr_cleanup(LbrElement& root);

}  // namespace lbr
