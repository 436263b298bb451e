// The check engine's checks and planners, run on the board that is open in Fusion.
#pragma once

#include <string_view>

#include "bridge/verb_table.h"

struct DesignLook;

/// Reads the board and what else the check needs, runs it, and carries its plan out
/// or makes it ready for the next verb. `check` is the engine's name for it.
Json handle_engine_check(std::string_view check, const Json& args, HandlerContext& context);

/// The same for a design that is read already, whatever `args` name.
Json run_engine_check(std::string_view check, const Json& args, const DesignLook& look, HandlerContext& context);

/// The checks that are verbs of their own, under the engine's names.
VerbTable engine_check_verbs();
