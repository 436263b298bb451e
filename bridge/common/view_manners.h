// What a caller may ask of every verb that shows something: `capture` for a thumbnail
// in the answer, `foreground` with its reason when the user wants to watch.
#pragma once

#include "bridge/verb_table.h"
#include "core/lifecycle/etiquette.h"

/// For a verb's row: {.name = "show_symbol", .handler = as_a_view<show_symbol>}.
template <VerbHandler show>
Json as_a_view(const Json& args, HandlerContext& context) {
  if (!args["capture"].is_true() && !args.contains("foreground")) return show(args, context);
  return addin_call_etiquette(context, context.verb, args, [&] { return show(args, context); });
}
