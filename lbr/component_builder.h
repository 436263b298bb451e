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
  std::optional<std::string> pinmap = {};  // as `lbr_join_footprint` takes it
  std::optional<std::string> device = {};  // one of the component's products, or of its devices
};

/// Puts the component on the footprint, if one is named and it isn't there yet, and gives its devices the attributes.
/// Order numbers are for one product: where the footprint and `device` leave several, Ambiguous lists them. Answers
/// {component, paramsSet, footprint, numbersDropped?}, and `joined` as `lbr_put_on_footprint` tells it when pins were
/// joined. The numbers dropped would still buy another product. Throws LbrError and Ambiguous; the tree may then be
/// half changed.
Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request);

/// The same for params and comment of the request alone, with order numbers for these footprints, in any letter case.
/// Answers {params: how many there are, numbersDropped?}.
Json lbr_set_footprint_params(LbrElement& library, LbrElement& component, const LbrComponentRequest& request,
                              const std::vector<std::string>& footprints);

/// The component's device on that footprint, null without one. `name` is the device's own, which may be empty, or that
/// of a product. Of several Ambiguous lists them.
LbrElement* lbr_device_on(LbrElement& component, std::string_view footprint,
                          const std::optional<std::string>& name = {});

/// A device for that footprint as the last of `devices`: the one that waits for its first, else a new one.
LbrElement& lbr_device_for_package(LbrElement& devices, const std::string& package);

/// Gives a device that was added the VALUE on which the component's products of the same rating agree. Without it, it
/// would keep its order numbers when the component gets another VALUE.
void lbr_take_common_value(LbrElement& library, LbrElement& component, LbrElement& device);

/// Gives a component of the library that has no device yet its first, without a name or a
/// footprint. It keeps `pinmap`, the pad numbers, until there is one.
LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap = {});

}  // namespace lbr
