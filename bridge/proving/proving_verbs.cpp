// Verbs that prove a part of a library. Chains use them; the catalogue doesn't list them.

#include "bridge/proving/cloud_thumbnail.h"
#include "bridge/proving/prove_library.h"
#include "bridge/verbs.h"

namespace {

Json check_3d_thumbnail(const Json& args, HandlerContext& context) { return handle_check_3d_thumbnail(context, args); }
Json prove_library(const Json& args, HandlerContext& context) { return handle_prove_library(context, args); }

}  // namespace

VerbTable proving_verbs() {
  return {
      {.name = "check_3d_thumbnail", .handler = check_3d_thumbnail, .owner = "addinOwner"},
      {.name = "prove_library",
       .handler = prove_library,
       .owner = "addinOwner",
       .long_operation = true,
       .dialogs = DialogCheck::errors},
  };
}
