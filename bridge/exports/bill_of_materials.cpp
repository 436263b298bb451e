/*
 * Writes a design's bill of materials to disk and turns the file texts that the bill builders
 * return into paths in the answer. Both functions hand the builder's answer back without writing
 * when it didn't succeed. They differ in the shape of `files`: an array of paths for the design's
 * bill, an object from name to path for the board's.
 */
#include "bridge/exports/bill_of_materials.h"

#include <string>

#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/design_parts.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/context.h"

Json write_design_bill(const DesignLook& look, const Json& args, HandlerContext& context) {
  Json bill = design_bill(look, args);
  if (!bill["success"].is_true()) return bill;
  const Json& schematic = look.drawn().schematic;
  if (!args["write"].is_false()) {
    DesignFiles design_files(context, look.board);
    const std::string document = text_member(schematic, "documentName", "board");
    const std::string folder = design_files.folder(args, "zurn-bom/" + not_a_device(file_word(document)));
    // Entries change in place from a name with its text to the path written, so the text has to be
    // used before the assignment. With `write` false they stay as the builder made them.
    for (Json& file : bill.member("files").mutable_items()) {
      const std::string path = folder + "/" + file["name"].as_text();
      design_files.write(path, file["text"].as_text());
      file = path;
    }
    bill.set("outputDir", folder);
    design_files.tell(bill);
  }
  copy_known(look.board, {"documentName", "documentId"}, bill);
  Json& variants = bill.set("variants", Json::array());
  for (const Json& variant : schematic["variants"].items()) variants.push_back(variant["name"]);
  bill.set("mutated", false);
  bill.set("shell", kShell);
  return bill;
}

Json write_board_bill(const DesignLook& look, const Json& args, HandlerContext& context) {
  Json bill = board_bill(look);
  // Copied before the erase, as the texts are still needed for writing, while an answer without
  // `outputDir` goes back without them.
  const Json files = bill["files"];
  bill.erase("files");
  if (!bill["success"].is_true() || !arg_path(args, "outputDir")) return bill;
  DesignFiles design_files(context, look.board);
  const std::string folder = design_files.folder(args, {});
  Json paths = Json::object();
  // With the bill of another design goes what else that was ordered with.
  for (const Json& file : files.items()) design_files.clear_others(folder + "/" + file["name"].as_text());
  for (const Json& file : files.items()) {
    const std::string& name = file["name"].as_text();
    if (name != "bom.csv" && name != "bom-jlcpcb.csv") continue;
    design_files.write(folder + "/" + name, file["text"].as_text());
    paths.set(name, folder + "/" + name);
  }
  bill.set("files", paths);
  design_files.tell(bill);
  return bill;
}
