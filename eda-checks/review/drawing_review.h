// What the drawing of a schematic shows and its netlist doesn't: wire ends in the air, labels beside their wire,
// symbols on top of each other.
#pragma once

#include "core/base/json.h"

namespace eda {

/// The findings on these sheets. All of them are warnings.
Json::Array review_drawing(const Json::Array& sheets);

}  // namespace eda
