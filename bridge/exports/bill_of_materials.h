// The bill of materials of the open design, as an assembly variant has it.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Works the bill out and writes the files to order with (not with `write` false).
Json handle_bom(const Json& args, HandlerContext& context);
