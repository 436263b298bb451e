/*
 * Compares the open board with its schematic through the check engine's "cross_check" and sums the
 * lists of differences up in `inStep` and `faults`. A panel is passed on to its board. Lists are
 * cleared of differences that are meant before anything is judged by them, so that order has to
 * stay.
 */
#include "bridge/schematic/design_comparison.h"

#include <algorithm>

#include "bridge/common/design_look.h"
#include "bridge/common/design_parts.h"
#include "bridge/common/run_engine.h"
#include "eda-checks/fabrication/board_faults.h"

namespace {

// `inStep` asks that these five be empty. onBoardNotOnSheet isn't among them, so parts listed only
// there leave the two in step.
constexpr std::string_view kDifferences[] = {"onSheetNotOnBoard", "strayParts", "valuesDiffer", "footprintsDiffer",
                                             "joinedDifferently"};

/// The board may have the values of the current assembly variant.
void forget_values_of_variant(const Json& variants, Json& differing) {
  for (const Json& variant : variants.items()) {
    if (!variant["current"].is_true()) continue;
    // If the sheet says 10k for R5, the board 4k7, and the current variant has R5 as 4k7, the row
    // goes. With any other value on the board it stays.
    std::erase_if(differing.mutable_items(), [&](const Json& row) {
      return std::ranges::any_of(variant["alternates"].items(), [&](const Json& part) {
        return part["designator"] == row["ref"] && part["value"] == row["board"];
      });
    });
  }
}

}  // namespace

Json compare_designs(const DesignLook& look) {
  if (look.of) return compare_designs(*look.of);
  // A namesake goes before the look's own schematic, and its failure ends the comparison. Only a
  // board with neither goes on without one.
  const Json& schematic = look.namesake.is_null() ? look.schematic : look.namesake;
  const bool is_alone = look.namesake.is_null() && look.has_no_schematic();
  if (schematic["success"].is_false() && !is_alone) return schematic;
  if (look.board["success"].is_false()) return look.board;
  Json found = run_engine("cross_check", Json::object({{"sheetParts", components_to_bom_rows(schematic)},
                                                       {"board", look.board["board"]},
                                                       {"netlist", Json::object({{"nets", schematic["nets"]}})}}));
  for (const char* list : {"onBoardNotOnSheet", "strayParts"}) forget_drawn_parts(schematic, found.member(list));
  forget_values_of_variant(schematic["variants"], found.member("valuesDiffer"));
  if (is_alone) {
    // Compared with no schematic, every part would look like a difference, so the engine's reply
    // is replaced and only the unwired parts are kept.
    found = Json::object(
        {{"success", true}, {"compared", false}, {"why", schematic["error"]}, {"unwiredParts", found["unwiredParts"]}});
  } else {
    found.set("compared", true);
    found.set("liesAt", schematic["liesAt"]);
    found.set("inStep", std::ranges::all_of(kDifferences, [&](std::string_view list) { return found[list].empty(); }));
  }
  found.set("faults", eda::comparison_faults(found));
  return found;
}
