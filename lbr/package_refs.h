// Who in a library names its footprints.
#pragma once

#include <cstddef>
#include <string_view>

#include "lbr/element.h"

namespace lbr {

/// Lets devices and 3D package instances below `element` follow a renamed footprint.
/// Answers how many devices did. Names are compared exactly, as EAGLE does.
std::size_t lbr_rename_package_refs(LbrElement& element, std::string_view from, std::string_view to);

}  // namespace lbr
