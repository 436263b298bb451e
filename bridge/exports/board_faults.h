// What the program can find wrong with a board that is about to be made.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Pours the board, runs Fusion's rule check on it, and looks at its connections and its edge. Each fault is an issue
/// as `order_issue` makes them; what the designer has approved is none.
Json::Array board_faults(HandlerContext& context, const Json& expect_document);

/// The parts that would be fitted in place of others, by what the bill of materials calls `inconsistent`.
Json::Array wrong_parts(const Json& inconsistent);

/// Parts that lie beside the board, and planes that reach its edge, by what fab_check has `measured`.
Json::Array faults_at_edge(const Json& measured);
