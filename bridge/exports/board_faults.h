// What the program can find wrong with a board that is about to be made.
#pragma once

#include "core/base/json.h"

class HandlerContext;

struct BoardFaults {
  Json::Array issues;  // as `order_issue` makes them
  Json::Array notes;   // what isn't wrong, and is to be known before the board is made
};

/// Pours the board, runs Fusion's rule check on it, holds it against its schematic, reviews that, and looks at the
/// board's connections, its edge and the openings of its pads. What the designer has approved is no fault.
BoardFaults board_faults(HandlerContext& context, const Json& expect_document);

/// The parts that would be fitted in place of others, or not be soldered, by the bill of materials' `checks`.
Json::Array wrong_parts(const Json& checks);

/// Parts that lie beside the board or in each other, copper that is drilled away, and planes that reach the edge or
/// came out empty, by what fab_check has `measured` on a poured board.
Json::Array measured_faults(const Json& measured);
