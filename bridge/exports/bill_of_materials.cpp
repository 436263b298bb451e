#include "bridge/exports/bill_of_materials.h"

#include <string>

#include "bridge/common/design_files.h"
#include "bridge/common/refusal.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/design_bill.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/channels/scripts.h"
#include "core/context.h"

namespace {

Json names_of(const Json& variants) {
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  return names;
}

void warn_if_unread(const Json& reading, Json& bill) {
  if (reading["success"].is_false())
    bill.set("warning", "Parts that are not to be fitted may be in this bill, their marks can't be read: " +
                            reading["error"].as_text());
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
  const Json inputs = live_module_call(context, "check_inputs", args);
  if (!inputs["success"].is_true()) return inputs;
  const DesignParts parts = read_design_parts(context, args);
  if (parts.schematic["success"].is_false()) return parts.schematic;

  Json bill = design_bill(parts, args, inputs["board"]);
  if (!bill["success"].is_true()) return bill;
  forget_drawn_parts(parts.schematic, bill.member("checks").member("boardNotOnSheet"));
  if (!args["write"].is_false()) {
    const std::string document =
        text_member(parts.schematic, "documentName", text_member(inputs, "documentName", "board"));
    DesignFiles files(context, inputs);
    write_order_files(files, files.folder(args, "zurn-bom/" + not_a_device(file_word(document))), bill);
  }
  copy_known(inputs, {"documentName", "documentId"}, bill);
  bill.set("variants", names_of(parts.variants["variants"]));
  warn_if_unread(parts.variants, bill);
  warn_if_unread(parts.board, bill);
  bill.set("mutated", false);
  bill.set("shell", kShell);
  return bill;
}

}  // namespace

Json handle_bom(const Json& args, HandlerContext& context) { return refuses<bom>(args, context); }
