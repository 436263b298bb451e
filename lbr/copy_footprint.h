// Copying footprints within a library or from another one.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// A copy with that name and without the attributes that tie the original to its place
/// in the cloud.
LbrElement lbr_local_copy(const LbrElement& original, std::string_view name);

/// The footprint that a caller means by `name`. Throws LbrError when there is none.
const LbrElement& lbr_find_footprint(const LbrElement& root, std::string_view name);

/// Whether two footprints of the documents `root` and `other_root` have the same pads, holes and drawn copper.
bool lbr_has_same_copper(const LbrElement& root, const LbrElement& package, const LbrElement& other_root,
                         const LbrElement& other);

/// Puts a copy of the footprint `from` of `source` into `destination` as `to`, with the
/// layers that it needs; both may be the same library. Throws LbrError when the footprint
/// isn't there, when the new name is taken, both whatever the letter case, and for an empty name.
Json lbr_copy_footprint(LbrElement& destination, const LbrElement& source, std::string_view from, std::string_view to);

}  // namespace lbr
