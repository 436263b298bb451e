// The file with which a new library begins.
#pragma once

#include <string>
#include <string_view>

namespace lbr {

/// What every new library says about itself.
inline constexpr std::string_view kNewLibraryDescription = "made by velquin";

/// A complete, empty library with EAGLE's settings, grid and layer table.
std::string lbr_new_library_xml(std::string_view description);

}  // namespace lbr
