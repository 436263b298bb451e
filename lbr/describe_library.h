// A library as the check engine, which reads no XML, gets to know it.
#pragma once

#include <string_view>

#include "core/base/json.h"

namespace lbr {

/// `footprints` with their pads, courtyard, silkscreen and 3D bodies, and `symbols`:
/// one for each device of each component, with its pins, footprint and part number.
/// Throws LbrError when the text is no library.
Json lbr_describe_library(std::string_view text);

}  // namespace lbr
