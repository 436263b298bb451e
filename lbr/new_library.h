// The file with which a new library begins.
#pragma once

#include <string>
#include <string_view>

namespace lbr {

/// What every new library says about itself.
inline constexpr std::string_view kNewLibraryDescription = "made by velquin";

/// The layers that every file with symbols has, one element after the other.
extern const std::string_view kSymbolLayers;

/// A complete, empty library with EAGLE's settings, grid and layer table.
std::string lbr_new_library_xml(std::string_view description);

}  // namespace lbr
