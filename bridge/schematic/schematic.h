// The open design's schematic, read and edited by the Python module
// fusion/schematic/schematic.py inside Fusion.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// Runs an action of the schematic module and answers its reply. `save` true also
/// saves the design when the action changed it.
Json run_sch_verb(HandlerContext& context, std::string_view verb, const Json& args);
/// Writes one sheet as a picture; `baseline` stores it, or compares it with the stored one.
Json render_schematic(const Json& args, HandlerContext& context);
