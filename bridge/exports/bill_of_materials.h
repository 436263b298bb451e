// The bills of materials of the open design as files to order with.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// As an assembly variant has it. Writes its files, but for `write` false.
Json write_design_bill(const DesignLook& look, const Json& args, HandlerContext& context);

/// Of what is on the board. Writes its files where `args.outputDir` says so.
Json write_board_bill(const DesignLook& look, const Json& args, HandlerContext& context);
