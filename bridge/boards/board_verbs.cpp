// Verbs that the live board module serves inside Fusion (fusion/board/live_board.py).

#include "bridge/reply.h"
#include "bridge/verbs.h"
#include "core/channels/scripts.h"

namespace {

/// The module's action bears the verb's name.
Json live_board(const Json& args, HandlerContext& context) { return live_module_call(context, context.verb, args); }

Json export_bom(const Json& args, HandlerContext& context) { return live_module_call(context, "board_bom", args); }

}  // namespace

VerbTable board_verbs() {
  return {
      {.name = "board_bom", .handler = live_board},     {.name = "board_source", .handler = live_board},
      {.name = "check_inputs", .handler = live_board},  {.name = "diff_pairs", .handler = live_board},
      {.name = "export_bom", .handler = export_bom},    {.name = "layer_stack", .handler = live_board},
      {.name = "net_classes", .handler = live_board},   {.name = "pour_state", .handler = live_board},
      {.name = "read_board", .handler = live_board},    {.name = "read_rules", .handler = live_board},
      {.name = "routing_state", .handler = live_board}, {.name = "silk_state", .handler = live_board},
  };
}
