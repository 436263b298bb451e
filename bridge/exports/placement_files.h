// Pick-and-place files of the open board: where a machine puts which part.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// The designators of what the machine places, for the add-in's export_cpl.
Json placed_parts(const DesignLook& look);
/// Writes a file with all fitted parts for each side, and with `fab` "jlcpcb" that service's list of what is
/// placed.
Json write_placements(const DesignLook& look, const Json& args, HandlerContext& context);
