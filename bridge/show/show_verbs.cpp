// Verbs for presenting Fusion: moving its view, asking whether it takes input, and a live feed of its windows.

#include "bridge/show/interactive.h"
#include "bridge/show/live_feed.h"
#include "bridge/show/view.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"

namespace {

Json interactive(const Json& args, HandlerContext& context) {
  return handle_interactive(context, flag_arg(args, "probeMainThread", true));
}

}  // namespace

VerbTable show_verbs() {
  return {
      {.name = "interactive", .handler = interactive},
      {.name = "live_feed", .handler = handle_live_feed, .owner = "addinOwner", .timed = false},
      {.name = "view", .handler = handle_view},
  };
}
