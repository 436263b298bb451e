// Verbs on the 3D bodies of parts.

#include "bridge/packages3d/bodies.h"
#include "bridge/packages3d/generate_body.h"
#include "bridge/verbs.h"

namespace {

Json bodies(const Json& args, HandlerContext& context) { return handle_bodies(context, args); }
Json generate_body(const Json& args, HandlerContext& context) { return handle_generate_body(context, args); }

}  // namespace

VerbTable body_verbs() {
  return {{.name = "bodies", .handler = bodies}, {.name = "generate_body", .handler = generate_body}};
}
