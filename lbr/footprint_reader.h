// One footprint (an EAGLE `package`) as the object that callers of the verbs see.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Pads, layers, courtyard, drawing per layer and 3D models of the footprint
/// `name`, in millimetres. `library` picks among the libraries that a board
/// embeds; letter case may differ. Throws LbrError when there is no such footprint.
Json lbr_read_footprint(const LbrElement& root, const std::optional<std::string>& library, std::string_view name);
/// The same for a text. Throws LbrError when it can't be read, with nothing but the reason.
Json lbr_read_footprint(std::string_view text, const std::optional<std::string>& library, std::string_view name);

/// Its pads and holes alone, as above; layers go by their numbers.
Json lbr_read_pads(const LbrElement& package);

/// The 3D packages of `libraries` that serve `package`.
Json lbr_package3d_models(const std::vector<const LbrElement*>& libraries, const LbrElement& package);

}  // namespace lbr
