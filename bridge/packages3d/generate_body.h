// The 3D body of a part from the dimensions of its datasheet, without Fusion.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Writes the body as a STEP file.
Json handle_generate_body(const Json& args, HandlerContext& context);
