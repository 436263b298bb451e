// Joins the pins of a component to the pads of a further footprint, by the component's own numbers.
//
// Some parts number their pins otherwise on another footprint: a transistor's drain is pad 3 on a SOT-23 and pad 2 on a
// TO-220. So the caller is asked where that is likely, or where the library itself shows another way.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The component's devices on copies of that footprint: the same pads at the same places.
std::vector<const LbrElement*> lbr_devices_on_copies(const LbrElement& library, const LbrElement& component,
                                                     const LbrElement& package);

struct LbrJoining {
  LbrElement connects;     // of a device that puts the component on the footprint
  std::string as;          // how that is known: "pinmap", "the pin numbers", or by a device, "BSS138-SOT on SOT23"
  std::string doubt = {};  // a sentence for the caller
};

/// `pinmap` is the caller's own map, as `lbr_pinmap_text` writes them. A pad 3@2 that it doesn't name goes with 3,
/// unless `device`, which is on the footprint already, leaves it free. Without a map, the pins are joined as on a copy
/// of the footprint that the component has, else by the numbers of its first device; a connector's second row of pads
/// goes with the first. Throws LbrError when a pin finds no pad, and when other pins may have those numbers there.
LbrJoining lbr_join_footprint(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                              const std::optional<std::string>& pinmap = {}, const LbrElement* device = nullptr);

/// Puts the device on the footprint. Answers what callers are told about it: {footprint, pinmap, as,
/// warning?, padsWithoutPin?}.
Json lbr_put_on_footprint(LbrElement& device, const LbrElement& package, LbrJoining joining);

}  // namespace lbr
