// What is wrong with a board that is about to be made, as an order and a manufacturing set tell it.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// What is certain is an issue, with the step that found it and a way out when one is known; what a person has to judge
/// is a note.
struct BoardFaults {
  Json issues = Json::array(), notes = Json::array();

  /// As the checks tell them (eda-checks/fabrication/board_faults.h).
  void add(const Json::Array& faults);
  /// Of the answer of a bill of materials, the board's or the design's.
  void add_bill(const Json& bill);
  /// Gives the issue, until the next one is added.
  Json& add_issue(std::string_view from, const Json& what, const Json& hint = {});
  /// Of a check that didn't run nothing is known, and a step that failed has written nothing.
  void add_if_failed(std::string_view check, const Json& answer);
};

/// The design as it is to be made, with all that Fusion's rule check finds.
DesignLook look_for_order(HandlerContext& context, const Json& expect_document);

/// Holds such a board against its schematic and the fab's limits, reviews the schematic, and measures the board.
/// `fab_args` are fab_check's, whose answer this gives back.
Json check_board(HandlerContext& context, const DesignLook& look, const Json& fab_args, BoardFaults& found);
