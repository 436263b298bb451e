/*
 * Joins what a schematic and a board say of the same parts into the check engine's records, and
 * has a bill made of them. Rows from the schematic and rows from the board go into one list, the
 * engine turns that into records, and the variant is applied last. For a panel with its board
 * open, the board's records are combined with the panel's own. design_bill fails if either half
 * did, while board_bill needs only the board and merely warns about a failed schematic.
 */
#include "bridge/common/design_parts.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "designs/panel.h"
#include "eda-checks/engine.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace {

constexpr const char* kWithoutSchematic =
    "The bill was made without a schematic. What only that tells, such as an order number, isn't in it: ";
constexpr const char* kWithoutPanelsBoard =
    "The bill goes by what the panel's own parts say. What their schematic says by now isn't in it: ";

/// One for each pad that a pin is joined to.
Json pin_rows(const Json& component) {
  Json rows = Json::array();
  for (const Json& pin : component["pins"].items()) {
    std::vector<std::string> pads = split_words(pin["number"].as_text());
    // A pin without a number still gives one row, with an empty number, so that it isn't lost. A
    // pin numbered "3 7" gives two, which differ only in `number`.
    if (pads.empty()) pads.emplace_back();
    for (const std::string& pad : pads)
      rows.push_back(Json::object(
          {{"number", pad}, {"name", pin["name"]}, {"electrical", pin["electrical"]}, {"gate", pin["gate"]}}));
  }
  return rows;
}

Json param_rows(const Json& params) {
  Json rows = Json::array();
  for (const auto& [name, value] : params.members()) {
    const std::string_view text = trim(value.as_text());
    // Parameters that are blank after trimming are left out; the others are stored trimmed.
    if (!text.empty()) rows.push_back(Json::object({{"name", name}, {"value", text}}));
  }
  return rows;
}

/// Supply symbols, frames and the like have none.
bool has_pads(const Json& component) {
  return std::ranges::any_of(component["pins"].items(),
                             [](const Json& pin) { return !trim(pin["number"].as_text()).empty(); });
}

/// The variant that the caller names, else the design's current one; null when there is none.
Json chosen_variant(const std::optional<std::string>& name, const Json& variants) {
  // With a name, only that name counts and the current mark is ignored.
  const auto found = std::ranges::find_if(variants.items(), [&](const Json& variant) {
    return name ? variant["name"] == Json(*name) : variant["current"].is_true();
  });
  if (found != variants.items().end()) return *found;
  // No name and no current variant is a normal case. An unknown name is not: it is refused, and
  // the answer lists the names that there are.
  if (!name) return {};
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  throw Refusal{failure("unknown_variant", "No variant " + *name, {}, {{"variants", names}})};
}

// The bill

Json board_lines(const Json& lines) {
  Json rows = Json::array();
  for (const Json& line : lines.items()) {
    Json& row = rows.mutable_items().emplace_back(Json::object());
    copy_known(line, {"quantity", "designators", "value"}, row);
    // The engine's `footprint` is called `package` in the answer.
    row.set("package", line["footprint"]);
    copy_known(line, {"purchase", "mpn", "manufacturer", "mouser", "digikey", "lcsc"}, row);
  }
  return rows;
}

Json bill_of(const DesignLook& look, const eda::BomRecords& parts, const Json& args) {
  Json bill = eda::bill_of_materials(parts, static_cast<std::size_t>(count_arg(args, "boards", 1)));
  Json& checks = bill.member("checks");
  checks = eda::said_once(std::move(checks), look.board["board"]["panel"]["copies"]);
  // For a panel, drawn() leads to the schematic of its board, where logos and modules are listed.
  forget_drawn_parts(look.drawn().schematic, checks.member("boardNotOnSheet"));
  bill.set("engine", eda::kEngineStamp);
  return bill;
}

}  // namespace

Json components_to_bom_rows(const Json& schematic) {
  Json rows = Json::array();
  for (const Json& component : schematic["components"].items()) {
    if (!has_pads(component)) continue;
    // A component without a numbered pin never gets here, which is why forget_drawn_parts has to
    // look for such components by itself.
    rows.push_back(Json::object({{"designator", component["designator"]},
                                 {"value", component["value"]},
                                 {"libRef", component["libReference"]},
                                 {"pins", pin_rows(component)},
                                 {"params", param_rows(component["params"])}}));
    copy_known(component, {"package", "product", "library", "numbersFor", "numbersGivenFor"},
               rows.mutable_items().back());
  }
  return rows;
}

// If the schematic has a logo LOGO1 without pads, LOGO1 leaves the list; an R7 that the schematic
// doesn't mention stays in it.
void forget_drawn_parts(const Json& schematic, Json& board_only) {
  std::set<std::string> drawn;
  for (const Json& part : schematic["moduleParts"].items()) drawn.insert(part.as_text());
  for (const Json& component : schematic["components"].items())
    if (!has_pads(component)) drawn.insert(component["designator"].as_text());
  std::erase_if(board_only.mutable_items(), [&](const Json& ref) { return drawn.contains(ref.as_text()); });
}

eda::BomRecords parts_of(const DesignLook& look, const std::optional<std::string>& variant) {
  const Json& board = look.board["board"];
  // Without a usable source board, the panel is treated like any board, with its own schematic
  // half and its own parts.
  if (!look.of || !look.of->board["success"].is_true()) return parts_of(look.schematic, board, variant);
  // The variant goes only to the source board. The panel's own parts are read without a schematic,
  // where a named variant would match nothing and be refused.
  return eda::parts_of_copies(parts_of(*look.of, variant), parts_of({}, board), board);
}

eda::BomRecords parts_of(const Json& schematic, const Json& board, const std::optional<std::string>& name) {
  Json rows = components_to_bom_rows(schematic);
  // Each part is a copy, as it is changed and moved into the rows while the board model has to
  // stay as it is.
  for (Json part : board["parts"].items()) {
    // The parameter holds JSON text with what a schematic once told of the part. Text that is
    // missing, unreadable or not an object is ignored.
    if (Json told = parse_json(part["params"][designs::kToldPart].as_text()).value_or(Json()); told.is_object()) {
      part.member("params").erase(designs::kToldPart);
      // Such a part gives two rows under one designator: what was told, and below it the board's
      // own row without that parameter. The designator is set anew, so that both rows bear the one
      // that the part has on this board.
      told.set("designator", part["designator"]);
      rows.push_back(std::move(told));
    } else if (part["populated"].is_false() && !schematic["components"].is_array()) {
      part.set("dnp", true);  // a copy of the variant that was chosen once: the schematic knows the one of today
    }
    // A board alone doesn't know what a part without a value is.
    if (part["value"].as_text().empty()) part.set("value", part["footprint"]);
    // Set on rows that come from the board, to tell them from the schematic's rows before them in
    // the list.
    part.set("boardOnly", true);
    rows.push_back(std::move(part));
  }
  eda::BomRecords parts = eda::bom_records(rows.items(), board);
  // Comes after the records are complete, so that the variant meets the parts of both sources. A
  // name that is given while the schematic is null ends in a Refusal here.
  eda::apply_variant(chosen_variant(name, schematic["variants"]), parts);
  return parts;
}

Json told_by_schematic(const DesignLook& look) {
  Json told = Json::object();
  for (const eda::BomRecord& part : parts_of(look).records)
    if (part.told.contains("designator")) told.set(part.designator, part.told);
  return told;
}

Json design_bill(const DesignLook& look, const Json& args) {
  // The first half that failed is answered as it is, the board's before the schematic's. For a
  // panel, the schematic is that of its board.
  for (const Json* half : {&look.board, &look.drawn().schematic})
    if (!(*half)["success"].is_true()) return *half;
  return bill_of(look, parts_of(look, arg_str(args, "variant")), args);
}

Json board_bill(const DesignLook& look) {
  if (!look.board["success"].is_true()) return look.board;
  eda::BomRecords parts = parts_of(look);
  // Parts without a placement go before the bill is made, so that they don't count in its
  // quantities either.
  std::erase_if(parts.records, [](const eda::BomRecord& part) { return !part.placement; });
  // Empty arguments mean a single board; the variant is the current one, as parts_of got no name.
  const Json bill = bill_of(look, parts, {});

  Json reply = board_keys(look);
  reply.set("lines", board_lines(bill["lines"]));
  reply.set("lineCount", bill["lineCount"]);
  // Starts as the list of parts not to be fitted and is then extended with the kinds that the bill
  // excludes, so the reply has one list for both.
  Json& excluded = reply.set("excluded", bill["checks"]["dnp"]);
  for (const Json& part : bill["checks"]["excludedKinds"].items()) excluded.push_back(part);
  copy_known(bill["checks"],
             {"inconsistent", "staleNumbers", "numbersDiffer", "unclearMarks", "marksOfBoardAlone", "withoutPaste",
              "bareCopper", "byHand"},
             reply);
  // Only an explicit failure gives a warning. A schematic half that is null, because it wasn't
  // read, gives none.
  if (const Json& sheets = look.drawn().schematic; sheets["success"].is_false())
    reply.set("warning",
              (look.lacks_its_board() ? kWithoutPanelsBoard : kWithoutSchematic) + sheets["error"].as_text());
  reply.set("files", bill["files"]);
  return reply;
}
