// Imports a part from text specs: footprint, symbol and component in one go.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The specs are those of part_specs.h; either may be absent.
struct LbrPartSource {
  std::optional<std::string> footprint_spec;
  std::optional<std::string> symbol_spec;
  std::optional<std::string> footprint;  // an existing one for the symbol, without a footprint spec
};

/// Adds the part to the library, and replaces what has its names. A footprint that other components use is replaced by
/// one with its pads at the same places alone. `args`
/// may hold `params`, `comment`, `description` and the `mode` of the symbol spec to draw. Answers {footprint, symbol,
/// steps}. Throws LbrError; the tree may then be half changed.
Json lbr_import_part(LbrElement& root, const LbrPartSource& source, const Json& args);

}  // namespace lbr
