// Which footprints a component has.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

// Names are looked up as callers write them. A refusal is an LbrError; the tree may
// then be half changed.

/// Makes `footprint` the component's only one. All products on it stay; without one there is a new device, with the
/// attributes of the first old one, but for its order numbers: those were for another footprint. Answers {component,
/// footprint, removed, numbersDropped?, joined?}; `removed` counts the old devices that had a footprint.
Json lbr_set_model(LbrElement& root, std::string_view component, std::string_view footprint,
                   const std::optional<std::string>& pinmap = {});  // as `lbr_join_footprint` takes it

struct LbrModel {
  std::string name;                         // the footprint
  std::optional<std::string> library_text;  // the other library that it comes from
  std::optional<std::string> pinmap = {};   // as `lbr_join_footprint` takes it
  std::string library_problem = {};         // why that library can't be read
};

struct LbrModelExtras {
  Json params;  // as in LbrComponentRequest; order numbers are for the models alone
  std::optional<std::string> comment;
  std::string description;  // the component's; an empty one leaves the old
};

/// Adds a device for each footprint that the component doesn't have yet. One that comes from another library is copied,
/// unless this library has one of that name, with its pads at the same places. Answers {libref, models, added,
/// alreadyAttached, params, joined, numbersDropped?, warnings?}.
Json lbr_add_models(LbrElement& root, std::string_view component, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras);

}  // namespace lbr
