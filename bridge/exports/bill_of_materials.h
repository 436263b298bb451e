// The bill of materials of the open design, as an assembly variant has it.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// Works the bill out and writes the files to order with (not with `write` false).
Json write_design_bill(const DesignLook& look, const Json& args, HandlerContext& context);
Json handle_bom(const Json& args, HandlerContext& context);
