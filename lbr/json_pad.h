// Pads as callers describe them: {"number", "type", "at", "sizeMm", "drillMm", "shape", "layers", "rotation"}.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

bool lbr_is_pad_tag(std::string_view tag);

/// "3" for "3" and 3. Nothing for anything else, 3.0 and -3 included.
std::optional<std::string> lbr_pad_number(const Json& value);
/// Whether the `layers` of a new pad, such as ["B.Cu", "B.Mask"], put it on the bottom.
bool lbr_is_on_bottom(const Json& layers);
bool lbr_is_through_type(std::string_view type);
/// What EAGLE writes for a shape name, in `roundness` of an `smd` and in `shape` of a `pad`.
const char* lbr_smd_roundness(std::string_view shape);
const char* lbr_through_pad_shape(std::string_view shape);

/// An `smd` or a `pad` with that number. Throws LbrError when the position, or the
/// size or drill that its kind needs, is missing.
LbrElement new_pad(const Json& pad, std::string_view number, std::string_view bottom_layer);

}  // namespace lbr
