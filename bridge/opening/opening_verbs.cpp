// Verbs that open designs: from the cloud, from EAGLE files, and new ones.

#include "bridge/opening/eagle_import.h"
#include "bridge/verbs.h"

VerbTable opening_verbs() {
  return {
      {.name = "new_electronics_from_eagle", .handler = handle_new_electronics_from_eagle},
  };
}
