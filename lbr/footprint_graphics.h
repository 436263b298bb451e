// Edits what an existing footprint draws besides its pads, and its description. New ones bring their silkscreen with
// their layout (footprint_builder.h).
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Whether `element` stays when the drawing of a layer goes. Pads and holes always do.
bool lbr_keep_for_layer(const LbrElement& element, std::string_view layer);

/// Removes and adds lines, arcs, rectangles, circles and polygons, as each entry of
/// the request's `graphics` says: {"layer", "mode", "widthMm", "shapes"}. A layer is named by its
/// number, by its KiCad name or by its name in the file `root`. Appends what it did to
/// `changes`. Throws LbrError for an unknown layer or shape.
void lbr_edit_graphics(LbrElement& package, const Json& request, const LbrElement& root, Json& changes);

/// Sets the description when `metadata` has one.
void lbr_edit_description(LbrElement& package, const Json& metadata, Json& changes);

}  // namespace lbr
