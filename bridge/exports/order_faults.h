// What is wrong with a board that is about to be made, as an order and a manufacturing set tell it.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// What is wrong with the files for a fab: the step that found it, what it is, and a way out when one is known.
Json order_issue(std::string_view from, const Json& what, const Json& hint);

/// What is certain is an issue; what a person has to judge is a note.
struct BoardFaults {
  Json issues = Json::array(), notes = Json::array();

  /// As the checks tell them (eda-checks/fabrication/board_faults.h).
  void add(const Json::Array& faults);
  void add_issue(std::string_view from, const Json& what, const Json& hint = {});
  /// Of a check that didn't run nothing is known.
  void add_failed(std::string_view check, const Json& answer);
  /// The user may work on the board while its files are written. `other` is what a board answer said of it at another
  /// moment; without one, it is asked how the board is now.
  void add_change(const DesignLook& look, const Json& other);
  void add_change(const DesignLook& look, HandlerContext& context);
};

/// Fusion's rule check, with all that it finds. It pours the board: a look comes after it, and has that copper.
Json check_rules(HandlerContext& context, const Json& expect_document);

/// Holds the board against its schematic, reviews that, and measures the board. `drc` is what the rule check found,
/// `open` the open documents; `fab_args` are fab_check's, whose answer this gives back.
Json check_board(HandlerContext& context, const DesignLook& look, const Json& drc, const Json& fab_args,
                 const Json::Array& open, BoardFaults& found);
