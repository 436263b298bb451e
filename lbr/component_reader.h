// Reports one component of a library: what it offers, and what its symbols draw.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// {libref, description, displayModeCount, parts, pinsMode0, pins, params, models,
/// prefix}: each pin with its pads, gate and electrical type. Throws LbrError when
/// there is no such component.
Json lbr_read_component(const LbrElement& root, std::string_view name);

/// Counts what the component's symbols draw and measures their bodies in mil. Throws like the above.
Json lbr_component_prims(const LbrElement& root, std::string_view name);

}  // namespace lbr
