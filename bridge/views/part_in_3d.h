// The 3D body of a library's part. It lives in a design of its own in the cloud, which
// the library names by its URN.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"
#include "lbr/element.h"

class HandlerContext;

struct BoundPackage3d {
  std::string package;  // the footprint
  std::string urn;
};

/// The URN of a <package3d>, or of its draft while it isn't published. Empty without either, and for one that
/// Fusion keeps for a footprint without a body.
std::string package3d_urn(const lbr::LbrElement& package3d);
/// The URN of the 3D package to which a component's devices on that footprint are linked. Empty when one of
/// them has no link to a 3D package of the library: placed on a board, it would have no body.
std::string linked_package3d_urn(const lbr::LbrElement& root, const std::string& component,
                                 const std::string& footprint);
/// A component's first device with a footprint, the name in any letter case. Null when there is none.
const lbr::LbrElement* find_device_with_footprint(const lbr::LbrElement& root, const std::string& component);

/// The 3D package of a component's first footprint; nothing when none is bound.
std::optional<BoundPackage3d> bound_package3d_urn(const lbr::LbrElement& root, const std::string& component);

/// Photographs it and brings the library back to the front: one entry of
/// fusion_capture_library_views. `settle_seconds` pass before the picture.
Json capture_3d_view(HandlerContext& context, const std::string& component, const std::string& library_path,
                     double settle_seconds);
