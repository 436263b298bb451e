// Pads as callers describe them and as `lbr_read_footprint` tells them: {"number", "type", "at", "sizeMm", "drillMm",
// "shape", "layers", "rotation", "roundness", "plated", "mask", "paste", "drawnMm"}. What was told can be posted back.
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
/// Refuses slips, and tells whether anything but the number is said of the pad.
bool lbr_check_pad_members(const Json& pad);
/// What the pad's `type` is in EAGLE: "smd", "pad" or "hole". Without one, its drill decides.
std::string_view lbr_pad_tag(const Json& pad);
/// The layer that the pad's `layers` put it on; the top without any. Throws LbrError for both sides.
std::string lbr_pad_layer(const Json& pad, const LbrElement& root);
/// What EAGLE writes in `roundness` of an `smd`, and in `shape` of a `pad`.
std::string lbr_smd_roundness(const Json& pad);
std::string lbr_through_pad_shape(const Json& pad);
/// Closes or opens the solder mask and paste over the pad, where `mask` and `paste` say so.
void lbr_set_openings(LbrElement& element, const Json& pad, const LbrElement& root);

/// The numbers of `sizeMm`: width and height, or a diameter. Empty without it.
std::vector<double> lbr_pad_size(const Json& pad);

/// How EAGLE draws the copper of a pad with a hole: as wide as high, or twice as wide.
struct LbrThroughLand {
  double diameter = 0;
  std::string shape;     // as its attribute has it
  bool upright = false;  // twice as high, so turned by 90 degrees

  bool is_long() const { return shape == "long" || shape == "offset"; }
  double width() const { return is_long() && !upright ? 2 * diameter : diameter; }
  double height() const { return is_long() && upright ? 2 * diameter : diameter; }
  /// [width, height] when that isn't what was asked for, else null: callers are told.
  Json other_than(double asked_width, double asked_height) const;
};
/// The nearest that there is.
LbrThroughLand lbr_through_land(double width, double height, std::string_view shape);
/// That of a `pad`, unturned. Without a diameter the design rules decide: the usual ones make the ring a quarter of the
/// drill, but 0.254 mm at least and 0.508 mm at most.
LbrThroughLand lbr_read_through_land(const LbrElement& pad);
/// As `sizeMm` tells it: 1.6 times the drill where the design rules decide.
LbrThroughLand lbr_told_through_land(const LbrElement& pad);

/// An `smd`, a `pad` or a `hole` for the document `root`, with that number. Throws LbrError when the position, or the
/// size or drill that its kind needs, is missing.
LbrElement new_pad(const Json& pad, std::string_view number, const LbrElement& root);

}  // namespace lbr
