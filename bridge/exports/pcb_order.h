// All that a JLCPCB order of the open board needs, in one folder.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Checks the board, writes Gerbers, bill of materials and placement file, and works
/// out the order form. What is wrong stands in `issues`; the steps after it still run.
Json jlcpcb_order(const Json& args, HandlerContext& context);
