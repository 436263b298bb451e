#include "bridge/exports/pcb_order.h"

#include <cmath>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "bridge/checks/engine_checks.h"
#include "bridge/common/board_edge.h"
#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/bill_of_materials.h"
#include "bridge/exports/fab_files.h"
#include "bridge/exports/order_faults.h"
#include "bridge/exports/placement_files.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/paths.h"
#include "eda-checks/fabrication/board_faults.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kHint =
    "Fix what issues lists and run it again; when ready, upload the zip, then the BOM and CPL for assembly and check "
    "the rotations in JLCPCB's preview. Fusion has no Silkscreen Preparation: silk goes out as drawn "
    "(fusion_apply_silkscreen tidies it). A person reads notes before paying: they tell what only he can judge.";
constexpr std::string_view kUnknownStack =
    "The board's rules give no thickness, or not for all of its layers: set them with "
    "fusion_set_design_rules {druText}, for {} layers in 1.6 mm the lines {}";
constexpr std::string_view kTwoLayers = "'mtCopper = 0.035mm 0.035mm' and 'mtIsolate = 1.53mm'";
constexpr std::string_view kFourLayers =
    "'mtCopper = 0.035mm 0.0175mm 0.0175mm 0.035mm' and 'mtIsolate = 0.2mm 1.1mm 0.2mm'";
constexpr std::string_view kNumbersHint =
    "Give the parts the attribute LCSC in the schematic (fusion_sheet_params), and order again. Where an assembly "
    "variant has another value, the number can only be written into the bill itself, as that on the sheet is for the "
    "part's own value. Such a bill stays in a copy when it is made anew: order with that one, and pass lcscMissing [].";
constexpr std::string_view kPanelHint = "JLCPCB's Standard assembly takes it in a panel: fusion_panelize makes one.";
constexpr std::string_view kStandardHint = "JLCPCB's Standard assembly takes it once this is mended: {}";
constexpr double kOunceUm = 35;

// The folder

/// As `safe_file_stem`, with the spaces kept.
std::string folder_stem(const std::string& document) {
  std::vector<std::string> words;
  for (const std::string& word : split(document, " ")) words.push_back(safe_file_stem(word));
  return join(words, " ");
}

constexpr std::string_view kOrderFiles = R"(bom\.csv|bom-jlcpcb\.csv|cpl-jlcpcb\.csv|.*-gerbers\.zip)";

// What is wrong

Json limit_request(const HandlerContext& context, const Json& args) {
  Json request = args;
  // Where no wiki is set, the caller's limits are all there is.
  const bool only_callers_own = context.addresses().wiki.empty() && !args["limits"].empty();
  request.set("vendor", only_callers_own ? Json() : Json("jlcpcb"));
  return request;
}

/// The Economic service has no way round its rules. What the Standard one lacks, a board can be given.
Json standard_way_out(const Json& standard) {
  std::vector<std::string> details;
  for (const Json& rule : standard["rules"].items())
    if (rule["ok"].is_false())
      details.push_back(fill("{}: {}", {text_member(rule, "rule", "?"), rule["detail"].as_text()}));
  return details.empty() ? Json() : Json(fill(kStandardHint, {join(details, "; ")}));
}

/// What to do about a rule of the Economic service that the board breaks.
Json way_out(const Json& assembly, std::string_view rule) {
  if (contains(rule, "LCSC")) return kNumbersHint;
  if (assembly["panelHelps"].is_true()) return kPanelHint;
  return standard_way_out(assembly["standard"]);
}

Json check_assembly(HandlerContext& context, const DesignLook& look, const Json& args, BoardFaults& found) {
  Json assembly = run_engine_check("assembly_check", args, look, context);
  if (!assembly["service"].is_null()) return assembly;
  found.add_if_failed("assembly_check", assembly);
  for (const Json& rule : assembly["economic"]["rules"].items()) {
    if (!rule["ok"].is_false()) continue;
    const std::string name = text_member(rule, "rule", "?");
    const std::string what = fill("{}: {}", {name, rule["detail"].as_text()});
    Json& issue = found.add_issue("assembly_check", what, way_out(assembly, name));
    if (!contains(name, "LCSC")) continue;
    Json& parts = issue.set("parts", Json::array());
    for (const Json& line : assembly["linesWithoutLcsc"].items())
      for (const Json& part : line["designators"].items()) parts.push_back(part);
  }
  return assembly;
}

// The files

/// The paths of the bill of materials and of the placement file.
Json write_assembly_files(FabFiles& order, const std::string& folder, DesignFiles& design_files) {
  Json paths = Json::array();
  const Json bill = order.bill("board_bom", write_board_bill, folder);
  for (const auto& [name, path] : bill["files"].members()) paths.push_back(path);

  const std::string placement = folder + "/cpl-jlcpcb.csv";
  const Json request = Json::object({{"expectDocument", order.document},
                                     {"outputPath", placement},
                                     {"side", "all"},
                                     {"parts", placed_parts(order.look)}});
  const Json answer = design_files.let_write({placement}, [&] { return order.context.addin("export_cpl", request); });
  std::error_code ignored;
  if (fs::is_regular_file(placement, ignored))
    paths.push_back(placement);
  else
    order.failed.add_issue("export_cpl", text_member(answer, "error", "no pick-and-place file was written"));
  return paths;
}

// The order form

/// What the caller wants, else what the board's rules have, to the half ounce.
Json outer_copper_oz(std::optional<double> wanted, const Json& stack) {
  if (wanted) return *wanted;
  const Json& um = stack["layers"][0]["copperUm"];
  return um.is_number() ? Json(std::round(um.as_double() / kOunceUm * 2) / 2) : Json();
}

/// To the tenth of a millimetre, as the form offers it.
Json thickness_mm(const Json& stack) {
  const Json& um = stack["totalUm"];
  return um.is_number() ? Json(std::round(um.as_double() / 100) / 10) : Json();
}

Json smaller(const Json& a, const Json& b) {
  if (a.is_null() || b.is_null()) return a.is_null() ? b : a;
  return a.as_double() <= b.as_double() ? a : b;
}

Json order_form(std::optional<double> copper_oz, const Json& board, const Json& stack, const Json& measured) {
  return Json::object({{"layers", board["copperLayers"].is_array() ? Json(board["copperLayers"].size()) : Json()},
                       {"dimensionsMm", outline_size(board["outline"], 2)},
                       {"thicknessMm", thickness_mm(stack)},
                       {"outerCopperOz", outer_copper_oz(copper_oz, stack)},
                       {"minTrackSpaceMm", Json::array({measured["track"]["mm"], measured["clearanceRule"]["mm"]})},
                       {"minHoleMm", smaller(measured["padHole"]["mm"], measured["viaDrill"]["mm"])},
                       {"_note", "minTrackSpaceMm is the narrowest track and the board's copper clearance rule"}});
}

}  // namespace

Json jlcpcb_order(const Json& args, HandlerContext& context) {
  const std::optional<double> copper_oz = arg_number(args, "copperOz");  // refuses before an earlier order is cleared
  const std::string asked_folder = arg_path(args, "outputDir") ? export_output_dir(context, args, "") : "";
  const bool is_new = entry_kind(asked_folder) == EntryKind::missing;
  if (!asked_folder.empty()) content_of(asked_folder, kOrderFiles);  // refuses before the rule check
  const DesignLook look = look_for_order(context, args["expectDocument"]);
  const Json& board = look.board;
  if (!board["success"].is_true()) {
    if (is_new) remove_entry(asked_folder);
    return board;
  }
  const std::string document = text_member(board, "documentName", "board");
  DesignFiles design_files(context, board);
  const std::string folder = design_files.folder(args, "JLCPCB order " + folder_stem(document));
  const FolderContent content = content_of(folder, kOrderFiles);
  design_files.clear(content.own);

  BoardFaults found;
  const Json fab = check_board(context, look, limit_request(context, args), found);
  FabFiles order{context, board["documentId"], look, found, found};
  const Json gerbers = order.gerbers(folder), files = write_assembly_files(order, folder, design_files);
  order.check_for_changes();
  const Json assembly = check_assembly(context, look, args, found);
  const Json& stack = board["stack"];
  if (!stack["totalUm"].is_number()) {
    const bool two = stack["copperLayers"].as_int() <= 2;
    found.notes.push_back(fill(kUnknownStack, {two ? "two" : "four", two ? kTwoLayers : kFourLayers}));
  }

  if (!content.others.empty())
    found.notes.push_back("The folder also holds what is not of this order: " + eda::some_of(content.others, ", "));

  const bool fits = !fab["success"].is_false() && fab["outsideLimits"].is_array() && fab["outsideLimits"].empty();
  const bool ready = fits && !assembly["service"].is_null() && !gerbers["path"].is_null() && found.issues.empty();
  Json reply = success(
      {{"mutated", false},
       {"documentName", document},
       {"documentId", board["documentId"]},
       {"file", board["file"]},
       {"folder", folder},
       {"ready", ready},
       {"issues", found.issues},
       {"notes", found.notes},
       {"gerberZip", gerbers},
       {"bomFiles", files},
       {"assemblyService", assembly["service"]},
       {"orderForm", order_form(copper_oz, board["board"], stack, fab["measured"])},
       {"fab", Json::object({{"ok", fits}, {"record", fab["fab"]["name"]}, {"engine", fab["engine"]}})},
       {"assembly", Json::object({{"economic", assembly["economic"]["ok"]}, {"standard", assembly["standard"]["ok"]}})},
       {"_hint", kHint}});
  design_files.tell(reply);
  return reply;
}
