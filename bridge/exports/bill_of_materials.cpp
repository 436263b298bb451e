#include "bridge/exports/bill_of_materials.h"

#include <algorithm>
#include <string>

#include "bridge/common/arguments.h"
#include "bridge/common/output_files.h"
#include "bridge/common/refusal.h"
#include "bridge/common/run_engine.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/schematic.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/system/files.h"

namespace {

constexpr int kMostParts = 5000;

Json names_of(const Json& variants) {
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  return names;
}

/// The variant that the caller names, else the design's current one; null when there is none.
Json chosen_variant(const Json& args, const Json& variants) {
  const Json& name = args["variant"];
  const auto found = std::ranges::find_if(variants.items(), [&](const Json& variant) {
    return name.is_text() ? variant["name"] == name : variant["current"].is_true();
  });
  if (found != variants.items().end()) return *found;
  if (name.is_text())
    throw Refusal{failure("unknown_variant", "No variant " + name.as_text(), {}, {{"variants", names_of(variants)}})};
  return {};
}

/// A variant as the check engine reads it.
Json variant_input(const Json& variant) {
  Json alternates = Json::array();
  for (const Json& alternate : variant["alternates"].items())
    alternates.push_back(Json::object({{"designator", alternate["designator"]}, {"part", alternate["value"]}}));
  return Json::object({{"name", variant["name"]}, {"notFitted", variant["notFitted"]}, {"alternates", alternates}});
}

/// What the board itself leaves out is left out of every variant.
void leave_out(const Json& excluded, Json& engine_args) {
  if (excluded.empty()) return;
  if (!engine_args.contains("variant"))
    engine_args.set("variant",
                    Json::object({{"name", ""}, {"notFitted", Json::array()}, {"alternates", Json::array()}}));
  Json& not_fitted = engine_args.member("variant").member("notFitted");
  for (const Json& name : excluded.items()) not_fitted.push_back(name);
}

void warn_if_unread(const Json& reading, Json& bill) {
  if (reading["success"].is_false())
    bill.set("warning", "Parts that are not to be fitted may be in this bill, their marks can't be read: " +
                            reading["error"].as_text());
}

/// Writes the engine's files and puts their paths in place of their texts.
void write_order_files(const std::string& folder, Json& bill) {
  Json paths = Json::array();
  for (const Json& file : bill["files"].items()) {
    const std::string path = folder + "/" + text_arg(file, "name", "bom.csv");
    if (const std::string problem = write_file(path, file["text"].as_text()); !problem.empty())
      throw Refusal{write_failed(path, problem)};
    paths.push_back(path);
  }
  bill.set("files", paths);
  bill.set("outputDir", folder);
}

Json bom(const Json& args, HandlerContext& context) {
  const Json design = Json::object({{"expectDocument", args["expectDocument"]}});
  const Json inputs = live_module_call(context, "check_inputs", args);
  if (!inputs["success"].is_true()) return inputs;
  Json with_params = design;
  with_params.set("params", true);
  with_params.set("limit", kMostParts);
  const Json schematic = run_sch_verb(context, "schematic_data", with_params);
  if (schematic["success"].is_false()) return schematic;
  if (schematic["truncated"].is_true())
    refuse("too_many_parts",
           fill("the design has more than {} parts: its bill would lack some", {std::to_string(kMostParts)}));
  const Json variants_read = run_sch_verb(context, "variants", design);
  const Json& variants = variants_read["variants"];

  Json engine_args = Json::object({{"boards", count_arg(args, "boards", 1)}});
  if (const Json variant = chosen_variant(args, variants); !variant.is_null())
    engine_args.set("variant", variant_input(variant));
  const Json board_bill = live_module_call(context, "board_bom", design);
  leave_out(board_bill["excluded"], engine_args);

  Json bill = run_engine("bom", Json::object({{"sheetParts", components_to_bom_rows(schematic)},
                                              {"board", inputs["board"]},
                                              {"args", engine_args}}));
  if (!bill["success"].is_true()) return bill;
  forget_drawn_parts(schematic, bill.member("checks").member("boardNotOnSheet"));
  if (!args["write"].is_false()) {
    const std::string document = text_arg(schematic, "documentName", text_arg(inputs, "documentName", "board"));
    write_order_files(export_output_dir(context, args, "zurn-bom/" + not_a_device(file_word(document))), bill);
  }
  bill.set("variants", names_of(variants));
  warn_if_unread(variants_read, bill);
  warn_if_unread(board_bill, bill);
  bill.set("mutated", false);
  bill.set("shell", kShell);
  return bill;
}

}  // namespace

Json handle_bom(const Json& args, HandlerContext& context) { return refuses<bom>(args, context); }
