// Verbs that check the open board, plan what would make it better, and write it as files.

#include "bridge/boards/native_checks.h"
#include "bridge/boards/pcb_order.h"
#include "bridge/boards/silkscreen_prep.h"
#include "bridge/boards/writer_exports.h"
#include "bridge/verbs.h"

namespace {

// Fits handlers declared elsewhere to the one signature that the verb table takes. native_check
// and writer_export pass context.verb on, so one function serves several verbs and the handler
// tells them apart by name, while the other two serve one verb each. The native checks' names come
// from native_check_verbs(), so a name added there gets its row without a change here.
Json native_check(const Json& args, HandlerContext& context) {
  return handle_native_check(context, context.verb, args);
}

Json writer_export(const Json& args, HandlerContext& context) {
  return handle_board_writer_export(context, context.verb, args);
}

Json silkscreen_prep(const Json& args, HandlerContext& context) { return handle_silkscreen_prep(context, args); }

Json jlcpcb_order(const Json& args, HandlerContext& context) { return handle_jlcpcb_order(context, args); }

}  // namespace

VerbTable check_verbs() {
  VerbTable verbs = {
      {.name = "board_dxf", .handler = writer_export},         {.name = "export_gencad", .handler = writer_export},
      {.name = "export_ipc2581", .handler = writer_export},    {.name = "jlcpcb_order", .handler = jlcpcb_order},
      {.name = "silkscreen_prep", .handler = silkscreen_prep},
  };
  for (const std::string_view name : native_check_verbs()) verbs.push_back({.name = name, .handler = native_check});
  return verbs;
}
