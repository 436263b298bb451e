#include "bridge/schematic/design_comparison.h"

#include <algorithm>
#include <cstdint>

#include "bridge/common/panel_board.h"
#include "bridge/common/run_engine.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/schematic.h"
#include "core/channels/scripts.h"
#include "eda-checks/fabrication/board_faults.h"

namespace {

constexpr std::int64_t kAllParts = 1'000'000;
constexpr std::string_view kDifferences[] = {"onSheetNotOnBoard", "strayParts", "valuesDiffer", "footprintsDiffer",
                                             "joinedDifferently"};

}  // namespace

Json compare_designs(HandlerContext& context, const Json& expect_document) {
  const Json design = Json::object({{"expectDocument", expect_document}});
  Json request = design;
  request.merge(Json::object({{"params", true}, {"nets", true}, {"limit", kAllParts}}));
  const Json schematic = run_sch_verb(context, "schematic_data", request);
  const bool is_alone = schematic["errorCode"] == Json("no_schematic");
  if (schematic["success"].is_false() && !is_alone) return schematic;
  // Without a name, the schematic was that of the design in front.
  const Json& named = expect_document.is_null() ? schematic["documentId"] : expect_document;
  const Json board = live_module_call(context, "routing_state", Json::object({{"expectDocument", named}}));
  if (board["success"].is_false()) return board;
  if (const Json of = board_of_panel(context, board); !of.is_null()) return compare_designs(context, of["documentId"]);
  const Json compared = compare_designs(schematic, board);
  if (!is_alone) return compared;
  Json alone = Json::object({{"success", true},
                             {"compared", false},
                             {"why", why_no_schematic(board, schematic)},
                             {"unwiredParts", compared["unwiredParts"]}});
  alone.set("faults", eda::comparison_faults(alone));
  return alone;
}

Json compare_designs(const Json& schematic, const Json& board) {
  Json found = run_engine("cross_check", Json::object({{"sheetParts", components_to_bom_rows(schematic)},
                                                       {"board", board},
                                                       {"netlist", Json::object({{"nets", schematic["nets"]}})}}));
  for (const char* list : {"onBoardNotOnSheet", "strayParts"}) forget_drawn_parts(schematic, found.member(list));
  found.set("compared", true);
  found.set("inStep", std::ranges::all_of(kDifferences, [&](std::string_view list) { return found[list].empty(); }));
  found.set("faults", eda::comparison_faults(found));
  return found;
}
