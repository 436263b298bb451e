/*
 * Makes the bill of materials by handing the design's parts to the check engine's "bom" and
 * shaping what comes back. Both entry points take their parts from parts_of and go through
 * bill_of, but they differ in what they demand. design_bill needs board and schematic, and answers
 * with the engine's own reply. board_bill needs only the board, drops what isn't placed on it
 * before the engine counts, and builds a flatter reply with a warning when the schematic is
 * missing.
 */
#include "bridge/schematic/design_bill.h"

#include <algorithm>
#include <set>
#include <string>

#include "bridge/common/design_look.h"
#include "bridge/common/design_parts.h"
#include "bridge/common/run_engine.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace {

constexpr const char* kWithoutSchematic =
    "The bill was made without a schematic. What only that tells, such as an order number, isn't in it: ";
constexpr const char* kWithoutPanelsBoard =
    "The bill goes by what the panel's own parts say. What their schematic says by now isn't in it: ";

// With R1, R2 and R3 on the sheets and R1 and R3 on the board, R2 goes. Without a list of
// components, as when no schematic could be read, there is nothing to drop.
void forget_parts_off_the_board(DesignParts& parts) {
  if (!parts.schematic["components"].is_array()) return;
  std::set<std::string> placed;
  for (const Json& part : parts.board["parts"].items()) placed.insert(part["designator"].as_text());
  std::erase_if(parts.schematic.member("components").mutable_items(),
                [&](const Json& part) { return !placed.contains(part["designator"].as_text()); });
}

// The board's own bill

Json board_lines(const Json& lines) {
  Json rows = Json::array();
  for (const Json& line : lines.items())
    rows.push_back(Json::object({{"quantity", line["quantity"]},
                                 {"designators", line["designators"]},
                                 {"value", line["value"]},
                                 {"package", line["footprint"]},
                                 {"purchase", line["purchase"]},
                                 {"mpn", line["mpn"]},
                                 {"manufacturer", line["manufacturer"]},
                                 {"mouser", line["mouser"]},
                                 {"digikey", line["digikey"]},
                                 {"lcsc", line["lcsc"]}}));
  return rows;
}

// Parts marked as not fitted come first, then those whose kind is excluded, in one list of
// designators. The checks themselves stay as they were, since the list is a copy.
Json left_out(const Json& checks) {
  Json designators = checks["dnp"];
  for (const Json& designator : checks["excludedKinds"].items()) designators.push_back(designator);
  return designators;
}

/// `placements` is the board model for the placement file, or null.
Json bill_of(const DesignParts& parts, const Json& args, const Json& placements) {
  // Empty `args`, as board_bill passes them, mean one board and no variant named by the caller.
  Json bill = run_engine(
      "bom", Json::object({{"sheetParts", part_rows(parts)},
                           {"board", placements},
                           {"args", Json::object({{"boards", count_arg(args, "boards", 1)},
                                                  {"variant", variant_input(arg_str(args, "variant"), parts)}})}}));
  if (Json* checks = bill.find("checks")) *checks = eda::said_once(std::move(*checks), parts.board["panel"]["copies"]);
  return bill;
}

}  // namespace

// Either half that failed is answered as it is, the board's failure first, so the caller reads the
// reason from where it arose.
Json design_bill(const DesignLook& look, const Json& args) {
  for (const Json* half : {&look.board, &look.drawn().schematic})
    if (!(*half)["success"].is_true()) return *half;
  const DesignParts parts = parts_of(look);
  Json bill = bill_of(parts, args, look.board["board"]);
  if (bill["success"].is_true()) forget_drawn_parts(parts.schematic, bill.member("checks").member("boardNotOnSheet"));
  return bill;
}

Json board_bill(const DesignLook& look) {
  if (!look.board["success"].is_true()) return look.board;
  DesignParts parts = parts_of(look);
  // This has to come before bill_of: the engine would otherwise count parts that are drawn but not
  // placed. `parts` is this function's own copy, so `look` keeps them.
  forget_parts_off_the_board(parts);
  const Json bill = bill_of(parts, Json::object(), {});
  if (!bill["success"].is_true()) return bill;

  Json reply = board_keys(look);
  reply.set("lines", board_lines(bill["lines"]));
  reply.set("lineCount", bill["lineCount"]);
  reply.set("excluded", left_out(bill["checks"]));
  for (const char* check : {"inconsistent", "staleNumbers", "numbersDiffer", "unclearMarks", "marksOfBoardAlone",
                            "withoutPaste", "bareCopper"})
    reply.set(check, bill["checks"][check]);
  // The second text is for one case only: a panel whose board couldn't be looked at, so that
  // `look.of` is empty and the parts are the panel's own. A plain board, and a panel with its
  // board at hand, get the first. A missing schematic is a warning here, never a failure.
  if (parts.schematic["success"].is_false())
    reply.set("warning", (parts.board["panel"].is_null() || look.of ? kWithoutSchematic : kWithoutPanelsBoard) +
                             parts.schematic["error"].as_text());
  reply.set("files", bill["files"]);
  return reply;
}
