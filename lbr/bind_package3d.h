// Giving a library's footprints their 3D packages.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lbr {

/// A footprint's name and the `wip_urn` of the 3D package made for it.
struct Package3dBinding {
  std::string footprint;
  std::string wip_urn;
};

/// Adds the 3D packages to the library, or puts them in the place of older ones of the
/// same name, and links every device on those footprints to them. The rest of the text
/// stays as it is, other 3D packages included. Never fails: where something to hold on
/// to is missing, that edit is left out.
std::string lbr_bind_package3d_text(std::string_view text, const std::vector<Package3dBinding>& bindings);

/// The same for one component alone: its devices on that footprint get a 3D package of the component's
/// name. The one that they had goes unless others use it. Nothing when there is no such device.
std::optional<std::string> lbr_bind_component_text(std::string_view text, std::string_view component,
                                                   const Package3dBinding& binding);

/// As `lbr_bind_package3d_text`, but a component that was bound by itself keeps its own body.
std::string lbr_rebind_footprints_text(std::string_view text, const std::vector<Package3dBinding>& bindings);

struct CarriedBindings {
  std::string text;
  std::size_t count = 0;
};

/// A new version of a library with the bindings of the earlier one, of both kinds, as far as it still
/// has their footprints and components.
CarriedBindings lbr_carry_bindings_text(std::string_view earlier, std::string_view fresh);

}  // namespace lbr
