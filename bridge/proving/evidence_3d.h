// Evidence that a footprint is bound to a real 3D model. Without one Fusion shows a grey
// placeholder, which photographs like a chip.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

class HandlerContext;

/// The design in the cloud that holds a footprint's 3D model.
struct BoundModel {
  std::string package;  // the footprint; empty when none could be named
  std::string urn;      // empty when the part isn't linked to one
  /// What the design may be called: after the footprint, or a component that has it, by their present or earlier names.
  std::vector<std::string> names;
};

/// Without a `package` it is the first footprint of `part`; `fallback_urn` counts when there is none either.
BoundModel find_bound_model(const lbr::LbrElement& library, const std::optional<std::string>& package,
                            const std::string& part, const std::string& fallback_urn);

/// Opens the design, hands one frame of it to `take`, and closes it unless it was open before.
/// `package` is what the frame says it is about.
void prove_bound_model(HandlerContext& context, const BoundModel& model, const std::optional<std::string>& package,
                       const std::function<void(Json frame)>& take);
