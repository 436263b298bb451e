#include "bridge/schematic/design_bill.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string>

#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "bridge/common/run_engine.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/panel_parts.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace {

constexpr const char* kWithoutSchematic =
    "The bill was made without a schematic. What only that tells, such as an order number, isn't in it: ";

// The parts

/// The sheets' parts, then the board's. The engine joins those of one designator, and takes the name that comes first.
Json part_rows(const DesignParts& parts) {
  Json rows = components_to_bom_rows(parts.schematic);
  for (const Json& part : parts.board["parts"].items()) {
    Json& row = rows.mutable_items().emplace_back(part);
    row.set("boardOnly", true);
    // A board alone doesn't know what a part without a value is.
    if (part["value"].as_text().empty()) row.set("value", part["footprint"]);
  }
  return rows;
}

void forget_parts_off_the_board(DesignParts& parts) {
  if (!parts.schematic["components"].is_array()) return;
  std::set<std::string> placed;
  for (const Json& part : parts.board["parts"].items()) placed.insert(part["designator"].as_text());
  std::erase_if(parts.schematic.member("components").mutable_items(),
                [&](const Json& part) { return !placed.contains(part["designator"].as_text()); });
}

// The assembly variant

/// The variant that the caller names, else the design's current one; null when there is none.
Json chosen_variant(const std::optional<std::string>& name, const Json& variants) {
  const auto found = std::ranges::find_if(variants.items(), [&](const Json& variant) {
    return name ? variant["name"] == Json(*name) : variant["current"].is_true();
  });
  if (found != variants.items().end()) return *found;
  if (!name) return {};
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  throw Refusal{failure("unknown_variant", "No variant " + *name, {}, {{"variants", names}})};
}

bool leaves_out(const Json& variant, const Json& designator) {
  return std::ranges::find(variant["notFitted"].items(), designator) != variant["notFitted"].items().end();
}

/// As the check engine reads it. The board knows what the current variant leaves out; what that one doesn't explain
/// is left out of every variant.
Json variant_input(const Json& variant, const DesignParts& parts) {
  const Json current = chosen_variant({}, parts.schematic["variants"]);
  Json not_fitted = variant["notFitted"].is_array() ? variant["notFitted"] : Json::array();
  for (const Json& part : parts.board["parts"].items())
    if (part["populated"].is_false() && !leaves_out(current, part["designator"]))
      not_fitted.push_back(part["designator"]);
  Json alternates = Json::array();
  for (const Json& alternate : variant["alternates"].items()) {
    const Json& part = alternate[alternate.contains("product") ? "product" : "value"];
    if (part.is_null()) continue;
    Json& row = alternates.mutable_items().emplace_back(Json::object({{"part", part}}));
    copy_known(alternate, {"designator", "attributes"}, row);
  }
  return Json::object({{"name", variant["name"]}, {"notFitted", not_fitted}, {"alternates", alternates}});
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

Json left_out(const Json& checks) {
  Json designators = checks["dnp"];
  for (const Json& designator : checks["excludedKinds"].items()) designators.push_back(designator);
  return designators;
}

/// `placements` is the board model for the placement file, or null.
Json bill_of(const DesignParts& parts, const Json& args, const Json& placements) {
  const Json variant = chosen_variant(arg_str(args, "variant"), parts.schematic["variants"]);
  Json bill = run_engine("bom", Json::object({{"sheetParts", part_rows(parts)},
                                              {"board", placements},
                                              {"args", Json::object({{"boards", count_arg(args, "boards", 1)},
                                                                     {"variant", variant_input(variant, parts)}})}}));
  if (Json* checks = bill.find("checks")) *checks = eda::said_once(std::move(*checks), parts.board["panel"]["copies"]);
  return bill;
}

}  // namespace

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
  forget_parts_off_the_board(parts);
  const Json bill = bill_of(parts, Json::object(), {});
  if (!bill["success"].is_true()) return bill;

  Json reply = board_keys(look);
  reply.set("lines", board_lines(bill["lines"]));
  reply.set("lineCount", bill["lineCount"]);
  reply.set("excluded", left_out(bill["checks"]));
  for (const char* check : {"inconsistent", "staleNumbers", "numbersDiffer", "withoutPaste"})
    reply.set(check, bill["checks"][check]);
  if (parts.schematic["success"].is_false())
    reply.set("warning", kWithoutSchematic + parts.schematic["error"].as_text());
  reply.set("files", bill["files"]);
  return reply;
}
