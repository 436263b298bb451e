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

/// Leaves the component one device, on that footprint, which is the old device on it or has the
/// attributes that the old ones had in common. Answers {component, footprint, removed}.
Json lbr_set_model(LbrElement& root, std::string_view component, std::string_view footprint,
                   const std::optional<std::string>& pinmap = {});  // as `lbr_build_connects` takes it

struct LbrModel {
  std::string name;                         // the footprint
  std::optional<std::string> library_text;  // where to copy it from when the library lacks it
  std::optional<std::string> pinmap = {};   // as `lbr_build_connects` takes it
  std::string library_problem = {};         // why that library can't be read, though it is there
};

struct LbrModelExtras {
  Json params;  // as in LbrComponentRequest; for the devices on the models, as the comment
  std::optional<std::string> comment;
  std::string description;  // the component's; an empty one leaves the old
};

/// Adds a device for each footprint that the component doesn't have yet. Answers
/// {libref, models, added, alreadyAttached, params}.
Json lbr_add_models(LbrElement& root, std::string_view component, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras);

}  // namespace lbr
