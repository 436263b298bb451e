// Giving one component of a library file its 3D package.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// What the cloud calls the design that is minted here for a component.
std::string bound_design_name(std::string_view component);

/// The answer of fusion_bind_library_3d. Mints args.stepPath for args.deviceset, writes the
/// binding into the file args.libraryPath, and opens that anew.
Json handle_bind_library_3d(const Json& args, HandlerContext& context);
