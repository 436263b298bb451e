// Verbs that prove a part of a library. Chains use them; the catalogue doesn't list them.

#include "bridge/proving/cloud_thumbnail.h"
#include "bridge/proving/prove_library.h"
#include "bridge/verbs.h"

VerbTable proving_verbs() {
  return {
      {.name = "check_3d_thumbnail", .handler = handle_check_3d_thumbnail, .owner = "addinOwner"},
      {.name = "prove_library",
       .handler = handle_prove_library,
       .owner = "addinOwner",
       .long_operation = true,
       .dialogs = DialogCheck::errors},
  };
}
