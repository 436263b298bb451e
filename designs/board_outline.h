// A board's outline as callers describe it: {"rect": [x0, y0, w, h], "cornerRadius"}
// or {"points": [[x, y], ...]}, or as reads of a board tell it, [[x, y], ...]; in millimetres with y pointing up.
#pragma once

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

/// The outline's wires, counter-clockwise from the bottom for a rectangle. Throws
/// LbrError when `outline` describes none.
lbr::LbrElements outline_wires(const Json& outline);

}  // namespace designs
