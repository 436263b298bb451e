// Gives a component (a `deviceset`) its footprints and attributes.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/component.h"
#include "lbr/element.h"

namespace lbr {

/// What a component gets. Names are looked up as callers write them.
struct LbrComponentRequest {
  std::optional<std::string> symbol;  // the component; the library's first when absent
  Json params;                        // {"MPN": "LM358DR"} or "MPN=LM358DR; …"; anything else holds none
  std::optional<std::string> comment;
  std::optional<std::string> footprint;
  std::optional<std::string> pinmap = {};  // as `lbr_build_connects` takes it
};

/// Gives the component a device on the footprint, and the attributes to that device. Without a
/// footprint, every device gets them. Answers {component, paramsSet, footprint}. Throws LbrError;
/// the tree may then be half changed.
Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request);

/// Sets params and comment of the request on the devices with one of these footprints, in any letter
/// case. Answers how many there are.
std::size_t lbr_set_footprint_params(LbrElement& library, LbrElement& component, const LbrComponentRequest& request,
                                     const std::vector<std::string>& footprints);

/// A device for that footprint as the last of `devices`: one that has none yet, else a new one.
LbrElement& lbr_device_for_package(LbrElement& devices, const std::string& package);

/// Gives a component of the library that has no device yet its first, without a name or a
/// footprint. It keeps `pinmap`, the pad numbers, until there is one.
LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap = {});

}  // namespace lbr
