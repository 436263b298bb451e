// The devices of a component whose symbol is imported, perhaps for the second time.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "lbr/component.h"
#include "lbr/element.h"

namespace lbr {

/// Puts the device on the footprint, its pins on the pads with their numbers. Throws LbrError when one finds none.
void lbr_join_pins(LbrElement& device, const std::vector<LbrPinmapEntry>& pinmap, const LbrElement& package);

struct LbrImportedPins {
  std::vector<LbrPinmapEntry> pinmap;   // the numbers that the import gives the pins
  const LbrElement* package = nullptr;  // the footprint that they are for, when it is known
  std::set<std::string> old_pads;       // what that had before the same import drew it anew
};

/// The `devices` of the component that takes the place of `old`, which is null for a new one. Its other footprints
/// stay, with their part numbers and 3D bodies. Those that were numbered like the imported one follow a correction.
/// Throws LbrError when a pin finds no pad, and when a footprint needs a pin that is gone.
LbrElement lbr_imported_devices(LbrElement& library, const LbrElement* old, const LbrImportedPins& imported);

}  // namespace lbr
