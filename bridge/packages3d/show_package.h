// Fusion's view of a library's 3D package.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_show_3d_package. Fusion's grey placeholder never counts as shown.
Json handle_show_3d_package(const Json& args, HandlerContext& context);
