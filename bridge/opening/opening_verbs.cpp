// Verbs that open libraries, and designs: from the cloud, from EAGLE files, and new ones.

#include "bridge/opening/cloud_designs.h"
#include "bridge/opening/eagle_import.h"
#include "bridge/opening/open_library.h"
#include "bridge/opening/schematic_of_design.h"
#include "bridge/verbs.h"

namespace {

/// Other verbs open libraries on their way; only what a caller opens is remembered.
Json open_lbr(const Json& args, HandlerContext& context) {
  Json reply = handle_open_lbr(args, context);
  if (reply["success"].is_true()) remember_library(context, reply["data"]["filePath"].as_text());
  return reply;
}

}  // namespace

VerbTable opening_verbs() {
  return {
      {.name = "aps_open", .handler = handle_aps_open, .owner = "addinOwner"},
      {.name = "new_electronics_from_eagle", .handler = handle_new_electronics_from_eagle},
      {.name = "open_cloud_file", .handler = handle_open_cloud_file, .owner = "addinOwner"},
      {.name = "open_lbr",
       .handler = open_lbr,
       .dialogs = DialogCheck::errors,
       .estimate = "open_lbr",
       .takes_any_args = true},
      {.name = "schematic", .handler = handle_schematic, .owner = "addinOwner"},
  };
}
