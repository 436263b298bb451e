#include "bridge/exports/bill_of_materials.h"

#include <string>

#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/design_bill.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/context.h"

namespace {

Json names_of(const Json& variants) {
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  return names;
}

/// Writes the engine's files and puts their paths in place of their texts.
void write_order_files(DesignFiles& files, const std::string& folder, Json& bill) {
  Json paths = Json::array();
  for (const Json& file : bill["files"].items()) {
    const std::string path = folder + "/" + text_member(file, "name", "bom.csv");
    files.write(path, file["text"].as_text());
    paths.push_back(path);
  }
  bill.set("files", paths);
  bill.set("outputDir", folder);
  files.tell(bill);
}

Json bom(const Json& args, HandlerContext& context) {
  return write_design_bill(look_at_design(context, args["expectDocument"]), args, context);
}

}  // namespace

Json write_design_bill(const DesignLook& look, const Json& args, HandlerContext& context) {
  if (!look.board["success"].is_true()) return look.board;
  if (!look.drawn().schematic["success"].is_true()) return look.drawn().schematic;
  const DesignParts parts = parts_of(look);

  Json bill = design_bill(parts, args, look.board["board"]);
  if (!bill["success"].is_true()) return bill;
  forget_drawn_parts(parts.schematic, bill.member("checks").member("boardNotOnSheet"));
  if (!args["write"].is_false()) {
    const std::string document = text_member(look.drawn().schematic, "documentName", "board");
    DesignFiles files(context, look.board);
    write_order_files(files, files.folder(args, "zurn-bom/" + not_a_device(file_word(document))), bill);
  }
  copy_known(look.board, {"documentName", "documentId"}, bill);
  bill.set("variants", names_of(parts.schematic["variants"]));
  bill.set("mutated", false);
  bill.set("shell", kShell);
  return bill;
}

Json handle_bom(const Json& args, HandlerContext& context) { return refuses<bom>(args, context); }
