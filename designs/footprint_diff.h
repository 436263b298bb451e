// Two versions of a footprint, pad by pad.
#pragma once

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

/// What changes from the board's package to the library's: {padsAdded, padsRemoved,
/// padsChanged [{pad, changes}]}; null when their pads are the same.
Json footprint_diff(const lbr::LbrElement& on_board, const lbr::LbrElement& in_library);

}  // namespace designs
