// Renaming and removing whole footprints.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The components with a device that uses `footprint`, in document order.
std::vector<std::string> lbr_deviceset_using_package(const LbrElements& devicesets, std::string_view footprint);

/// Devices and 3D packages follow the new name. Throws LbrError when there is no such
/// footprint, when another one has the new name in any letter case, and for an empty name.
Json lbr_rename_footprint(LbrElement& root, std::string_view from, std::string_view to);
/// Answers {removed, unlinked3dPackages? [{name, urn}]}. Throws LbrError when there is no such footprint or a component
/// uses it.
Json lbr_remove_footprint(LbrElement& root, std::string_view name);

}  // namespace lbr
