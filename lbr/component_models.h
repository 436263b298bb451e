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

/// Leaves the component one device, on that footprint, which is the old device on it or
/// has the attributes of the first. Answers {component, footprint, removed}.
Json lbr_set_model(LbrElement& root, std::string_view component, std::string_view footprint);

struct LbrModel {
  std::string name;                         // the footprint
  std::optional<std::string> library_text;  // where to copy it from when the library lacks it
};

/// What goes on the component beside the models.
struct LbrModelExtras {
  Json params;  // as in LbrComponentRequest
  std::optional<std::string> comment;
  std::string description;  // an empty one leaves the old
};

/// Adds a device for each footprint that the component doesn't have yet. Answers
/// {libref, models, added, alreadyAttached, params}.
Json lbr_add_models(LbrElement& root, std::string_view component, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras);

}  // namespace lbr
