// Verbs on the 3D bodies of parts.

#include "bridge/packages3d/board_bodies.h"
#include "bridge/packages3d/generate_body.h"
#include "bridge/verbs.h"

VerbTable body_verbs() {
  return {{.name = "bodies", .handler = handle_bodies, .turn = Turn::keeps},
          {.name = "generate_body", .handler = handle_generate_body}};
}
