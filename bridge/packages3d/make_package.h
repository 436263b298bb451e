// Minting a 3D package: a part's STEP model on its footprint, saved as a design in the
// cloud, without any dialog.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_make_3d_package. Puts args.modelPath on the first footprint of
/// args.lbrPath; the answer's `wip_urn` is what a library binds. The library and the new
/// design stay open in Fusion.
Json handle_make_3d_package(const Json& args, HandlerContext& context);

/// The same for a run of many parts, whose caller doesn't look at each failure: the design that a
/// failed attempt has begun is closed.
Json make_3d_package_or_leave_nothing(HandlerContext& context, const Json& args);
