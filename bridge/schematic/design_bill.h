// The bill of materials of the open design, from its sheets and its board. The check engine says which parts are one
// line and what they are called (eda-checks/fabrication/bom.cpp).
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// What Fusion says of the parts; each is the answer of a reading, a failure included.
struct DesignParts {
  Json schematic, variants, board;
};

/// Reads the parts of the design that `args.expectDocument` names. Throws Refusal when they are too many.
DesignParts read_design_parts(HandlerContext& context, const Json& args);

/// The check engine's answer. `args`: `variant`, the current one without it, and `boards`. `placements` is the board
/// model for the placement file, or null. Throws Refusal for an unknown variant.
Json design_bill(const DesignParts& parts, const Json& args, const Json& placements);

/// The verb: the bill of what is on the board, also when no schematic is open beside it.
Json handle_board_bom(const Json& args, HandlerContext& context);
