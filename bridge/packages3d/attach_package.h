// A STEP model on a footprint by way of Fusion's own 3D package environment.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_attach_3d_package. Ends with Fusion's Save dialog up, which the caller confirms.
Json handle_attach_3d_package(const Json& args, HandlerContext& context);
