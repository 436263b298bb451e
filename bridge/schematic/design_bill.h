// The bill of materials of the open design, from its sheets and its board. The check engine says which parts are one
// line and what they are called (eda-checks/fabrication/bom.cpp).
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// What a look tells of the parts. Those of a panel are its board's, each as often as that is copied.
struct DesignParts {
  Json schematic, board;
};
DesignParts parts_of(const DesignLook& look);

/// The check engine's answer. `args`: `variant`, the current one without it, and `boards`. `placements` is the board
/// model for the placement file, or null. Throws Refusal for an unknown variant.
Json design_bill(const DesignParts& parts, const Json& args, const Json& placements);

/// The bill of what is on the board, also when no schematic is open beside it. Writes its files where `args.outputDir`
/// says so.
Json board_bill(const DesignLook& look);
Json write_board_bill(const DesignLook& look, const Json& args, HandlerContext& context);
Json handle_board_bom(const Json& args, HandlerContext& context);
