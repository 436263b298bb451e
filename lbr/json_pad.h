// Pads as callers describe them: {"number", "type", "at", "sizeMm", "drillMm", "shape", "layers", "rotation"}.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

bool lbr_is_pad_tag(std::string_view tag);

/// "3" for "3" and 3. Nothing for anything else, 3.0 and -3 included.
std::optional<std::string> lbr_pad_number(const Json& value);
/// Whether the `layers` of a new pad, such as ["B.Cu", "B.Mask"], put it on the bottom.
bool lbr_is_on_bottom(const Json& pad);
/// Of the pad's `type`; without one it is an SMD pad.
bool lbr_is_through_pad(const Json& pad);
/// What EAGLE writes for the pad's `shape`, in `roundness` of an `smd` and in `shape` of a `pad`.
std::string lbr_smd_roundness(const Json& pad);
std::string lbr_through_pad_shape(const Json& pad);

/// The numbers of `sizeMm`: width and height, or a diameter. Empty without it.
std::vector<double> lbr_pad_size(const Json& pad);

/// An `smd` or a `pad` with that number. Throws LbrError when the position, or the
/// size or drill that its kind needs, is missing.
LbrElement new_pad(const Json& pad, std::string_view number, std::string_view bottom_layer);

}  // namespace lbr
