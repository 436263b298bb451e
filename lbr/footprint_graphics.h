// Drawing on a footprint's layers, and its description.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Number and name of the layers that a file declares.
using LbrLayerPairs = std::vector<std::pair<std::string, std::string>>;
LbrLayerPairs lbr_layer_pairs(const LbrElement& element);

/// Whether `element` stays when the drawing of a layer goes. Pads and holes always do.
bool lbr_keep_for_layer(const LbrElement& element, std::string_view layer);

/// Removes and adds lines, arcs, rectangles, circles and polygons, as each entry of
/// `graphics` says: {"layer", "mode", "widthMm", "shapes"}. A layer is named by its
/// number, by its KiCad name or by its name in the file. Appends what it did to
/// `changes`. Throws LbrError for an unknown layer or shape.
void lbr_edit_graphics(LbrElement& package, const Json& graphics, const LbrLayerPairs& file_layers, Json& changes);

/// Sets the description when `metadata` has one.
void lbr_edit_description(LbrElement& package, const Json& metadata, Json& changes);

}  // namespace lbr
