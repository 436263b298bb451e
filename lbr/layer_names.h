// The layers of a document, as callers name them.
#pragma once

#include <optional>
#include <string>

#include "lbr/element.h"

namespace lbr {

/// The number of the layer that is called so: by its number, its name in the document `root` or its KiCad name, in any
/// letter case. Nothing for an unknown one.
std::optional<std::string> lbr_find_layer(const std::string& name, const LbrElement& root);
/// The same, but throws LbrError.
std::string lbr_layer_number(const std::string& name, const LbrElement& root);

}  // namespace lbr
