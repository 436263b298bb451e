// One component of a library with what a schematic and a board need to show it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lbr/element.h"

namespace designs {

/// A pin of a gate and the pads that it is wired to.
struct PinPads {
  std::string pin;
  std::vector<std::string> pads;
};

/// Points into the library that it was read from.
struct DevicesetParts {
  const lbr::LbrElement* deviceset;
  const lbr::LbrElement* symbol;   // the gate's
  const lbr::LbrElement* package;  // the device's
  std::string gate;                // the first that the device wires to pads
  std::string device;
  std::string rating;             // its technology
  std::string prefix;             // of designators; U when the component has none
  std::vector<PinPads> connects;  // of that gate in that device

  const std::string& name() const { return lbr::lbr_name(*deviceset); }
};

/// `device` names a device or a product of the component; without it the first one that has a package. Throws LbrError
/// when something is missing.
DevicesetParts deviceset_parts(const lbr::LbrElement& library, const std::string& deviceset,
                               const std::optional<std::string>& device = {});

/// The address of the 3D package that the library binds to a package; empty without one.
std::string package_wip_urn(const lbr::LbrElement& library, std::string_view package);

}  // namespace designs
