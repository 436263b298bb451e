// Verbs that the live board module serves inside Fusion (fusion/board/live_board.py).

#include "bridge/common/design_look.h"
#include "bridge/exports/bill_of_materials.h"
#include "bridge/verbs.h"
#include "core/channels/scripts.h"

namespace {

/// The module's action bears the verb's name.
Json live_board(const Json& args, HandlerContext& context) { return ask_board(context, context.verb, args); }

/// What only reads also stands in kBoardReads (core/channels/scripts.cpp).
constexpr std::string_view kActions[] = {
    "add_rule",        "apply_pours",  "apply_silkscreen", "board_source",    "change_pours", "check_inputs",
    "copy_routing",    "diff_pairs",   "layer_stack",      "move_parts",      "net_classes",  "place_planned_vias",
    "place_teardrops", "place_vias",   "pour_state",       "read_board",      "read_rules",   "remove_graphics",
    "remove_items",    "remove_parts", "remove_pours",     "repour",          "route_net",    "routing_drc",
    "routing_state",   "run_drc",      "run_erc",          "set_track_width", "silk_state"};

}  // namespace

// Two verbs are written out because they differ from the rest: autoroute is marked as a long
// operation, and board_bom has a handler of its own instead of asking the module. The others get
// their rows from kActions.
VerbTable board_verbs() {
  VerbTable verbs = {{.name = "autoroute", .handler = live_board, .long_operation = true, .turn = Turn::changes},
                     {.name = "board_bom", .handler = writes<write_board_bill>, .turn = Turn::reads}};
  // reads_board decides the turn. A new action that it does not know as a read is registered as
  // one that changes the board, even if it only reads.
  for (const std::string_view action : kActions)
    verbs.push_back({.name = action, .handler = live_board, .turn = reads_board(action) ? Turn::reads : Turn::changes});
  return verbs;
}
