// Verbs that build a library in the background, which fusion_prove_result follows, and the plan for it.

#include "bridge/chains/create_library.h"
#include "bridge/chains/import_plan.h"
#include "bridge/chains/install_bundle.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"

namespace {

Json create_library(const Json& args, HandlerContext& context) {
  return handle_create_library(make_chain_host(context), args);
}

Json install_library_bundle(const Json& args, HandlerContext& context) {
  return handle_install_library_bundle(make_chain_host(context), args);
}

}  // namespace

VerbTable chain_verbs() {
  return {
      {.name = "create_library", .handler = create_library, .owner = "chainsOwner"},
      {.name = "install_library_bundle", .handler = install_library_bundle, .owner = "chainsOwner"},
      {.name = "plan_library_import", .handler = handle_plan_library_import, .timed = false},
  };
}
