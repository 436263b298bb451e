// Pick-and-place files of the open board: where a machine puts which part.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// Writes a file for each side, and with `fab` "jlcpcb" that service's placement list.
Json write_placements(const DesignLook& look, const Json& args, HandlerContext& context);
Json handle_export_pos(const Json& args, HandlerContext& context);
