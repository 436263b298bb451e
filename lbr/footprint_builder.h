// Builds footprints (`package` elements) from lists of pads, and from the layouts with pads, silkscreen and courtyard
// that the check engine makes of a land pattern (its land_pattern.cpp).
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Adds a footprint to the library; an existing one is never replaced. `layout`
/// holds `pads`, `lines`, `arcs` and `discs` in millimetres. Answers {footprint,
/// pads, silkLines, fabLines, courtyardLines, padAliases, resized?, warnings?}: pads that EAGLE can't draw in the size
/// that was asked for, and pads that touch each other. Throws LbrError; the tree may then be half changed.
Json lbr_create_footprint(LbrElement& root, std::string_view name, std::string_view description, const Json& layout);

/// The EAGLE layer for a layer of a layout: "21" for "silk". Throws LbrError for an unknown one.
std::string_view layout_layer_number(std::string_view layer);

/// Adds the footprints that `args` describes: `name`, `pads` and `description`, or
/// several under `footprints`. `pads` is "number,x,y,w,h,rect|round[,hole];…" in mil,
/// or an array in millimetres. Answers {footprints}. Throws LbrError like the above.
Json lbr_create_footprints(LbrElement& root, const Json& args);

}  // namespace lbr
