// Verbs that check the open board, and plan what would make it better.

#include "bridge/checks/native_checks.h"
#include "bridge/checks/silkscreen_prep.h"
#include "bridge/verbs.h"

namespace {

Json native_check(const Json& args, HandlerContext& context) {
  return handle_native_check(context.verb, args, context);
}

}  // namespace

VerbTable check_verbs() {
  VerbTable verbs = {{.name = "silkscreen_prep", .handler = handle_silkscreen_prep}};
  for (const std::string_view name : native_check_verbs()) verbs.push_back({.name = name, .handler = native_check});
  return verbs;
}
