// Joins the pins of a component to the pads of a further footprint.
//
// Footprints of one component often number their pins differently: a transistor's
// drain is pad 3 on a SOT-23 and pad 4 on a DPAK. So a new footprint's pads go to
// the pins that they have on a footprint with the same pads at the same places, a
// copy or a variant of it. Without one their numbers decide, as long as the
// component's footprints don't contradict each other.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "lbr/element.h"

namespace lbr {

/// Of two footprints. A variant has the same pads, but not quite at the same places.
enum class LbrLikeness { none, variant, copy, itself };

/// The component's devices on that footprint; without one those on copies of it, else on variants, down to `least`.
std::vector<const LbrElement*> lbr_devices_like(const LbrElement& library, const LbrElement& component,
                                                const LbrElement& package, LbrLikeness least = LbrLikeness::variant);

/// The `connects` of a device that puts the component on `package`. `pinmap` is the caller's own map, as
/// `lbr_pinmap_text` writes them. Throws LbrError when a pin finds no pad, and when the joining can't be known.
LbrElement lbr_build_connects(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                              const std::optional<std::string>& pinmap = {});

}  // namespace lbr
