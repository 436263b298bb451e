// Verbs that the live board module serves inside Fusion (fusion/board/live_board.py).

#include "bridge/schematic/design_bill.h"
#include "bridge/verbs.h"
#include "core/channels/scripts.h"

namespace {

/// The module's action bears the verb's name.
Json live_board(const Json& args, HandlerContext& context) { return live_module_call(context, context.verb, args); }

constexpr std::string_view kReads[] = {"board_source", "check_inputs",  "diff_pairs", "layer_stack",
                                       "pour_state",   "read_board",    "read_rules", "routing_drc",
                                       "run_drc",      "routing_state", "run_erc",    "silk_state"};
constexpr std::string_view kChanges[] = {
    "add_rule",     "apply_pours",        "apply_silkscreen", "change_pours", "copy_routing",    "move_parts",
    "net_classes",  "place_planned_vias", "place_teardrops",  "place_vias",   "remove_graphics", "remove_items",
    "remove_parts", "remove_pours",       "repour",           "route_net",    "set_track_width"};

}  // namespace

VerbTable board_verbs() {
  VerbTable verbs = {{.name = "autoroute", .handler = live_board, .long_operation = true, .turn = Turn::changes},
                     {.name = "board_bom", .handler = handle_board_bom, .turn = Turn::reads}};
  for (const std::string_view action : kReads) verbs.push_back({.name = action, .handler = live_board});
  for (const std::string_view action : kChanges)
    verbs.push_back({.name = action, .handler = live_board, .turn = Turn::changes});
  return verbs;
}
