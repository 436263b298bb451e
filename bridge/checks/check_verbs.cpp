// Verbs that check the open board, and plan what would make it better.

#include "bridge/checks/engine_checks.h"
#include "bridge/checks/silkscreen_prep.h"
#include "bridge/verbs.h"

VerbTable check_verbs() {
  VerbTable verbs = engine_check_verbs();
  verbs.push_back({.name = "silkscreen_prep", .handler = handle_silkscreen_prep, .turn = Turn::keeps});
  return verbs;
}
