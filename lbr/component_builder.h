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
};

/// Joins the component to the footprint and sets its attributes on every device.
/// Answers {component, paramsSet, footprint}. Throws LbrError; the tree may then
/// be half changed.
Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request);

/// A `connects` element that joins the pins of `component` to the pads of `package`
/// with the same numbers. Throws LbrError when a pin finds none.
LbrElement lbr_build_connects(const LbrElement& component, const LbrElement& package);

/// Gives a component of the library that has no device yet its first, without a name or a
/// footprint. It keeps `pinmap`, the pad numbers, until there is one.
LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap = {});

}  // namespace lbr
