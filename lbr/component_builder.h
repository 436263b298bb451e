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

/// The `technologies` of a new device: one without a name, which holds the pad
/// numbers of a component that has no footprint yet.
LbrElement lbr_new_technologies(const std::vector<LbrPinmapEntry>& pinmap = {});

/// The names of a package's pads in its order.
std::vector<std::string> lbr_pad_names(const LbrElement& package);

}  // namespace lbr
