// cross_check: parts that the schematic has and the board lacks, and the other way round.

#include <functional>

#include "eda-checks/checks.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "onSheetNotOnBoard: update the board from the schematic (update_pcb). onBoardNotOnSheet: parts placed by hand or "
    "left "
    "after a schematic change; remove them (remove_parts) or add them to a sheet. Parts kept out of the BOM by kind "
    "are "
    "not counted as missing from the board.";

}  // namespace

Json engine_cross_check(const CheckInput& input) {
  const Json::Array* parts = engine_sheet_parts(input);
  if (!parts) return engine_fail("bad_args", "pass the sheets' parts as sheetParts");
  const BoardModel* board = engine_board(input);
  if (!board) return no_board(input);

  const auto [records, board_only] = bom_records(*parts, *board->json);
  const auto matched = std::count_if(records.begin(), records.end(),
                                     [](const BomRecord& record) { return record.placement.has_value(); });
  return Json::object({{"success", true},
                       {"schematicComponents", records.size()},
                       {"boardComponents", matched + static_cast<std::ptrdiff_t>(board_only.size())},
                       {"matched", matched},
                       {"onSheetNotOnBoard", designators_where(records, std::mem_fn(&BomRecord::is_missing_on_board))},
                       {"onBoardNotOnSheet", board_only},
                       {"_hint", kHint}});
}

}  // namespace eda
