// What a board house needs: placement files, the bill of materials, and both with the
// Gerbers and more in one folder.

#include <algorithm>
#include <array>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/checks/engine_checks.h"
#include "bridge/checks/silkscreen_prep.h"
#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/bill_of_materials.h"
#include "bridge/exports/fab_files.h"
#include "bridge/exports/ipc_gencad_dxf.h"
#include "bridge/exports/order_faults.h"
#include "bridge/exports/placement_files.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/ignored_arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "eda-checks/fabrication/board_faults.h"

namespace {

constexpr std::string_view kHint =
    "Gerbers and drill are the zip under gerber/; assembly/ has pick and place (and JLCPCB's CPL); bom/ has the order "
    "files. silkPrep:false leaves the silkscreen as drawn. boardIssues are to be mended before the board is made, and "
    "a person judges the notes.";
constexpr std::string_view kNoBoardHint =
    "The board could not be read, so nothing was cleaned away: files may list an earlier set. Open the board and name "
    "it in expectDocument.";

constexpr std::string_view kSetFiles =
    R"(gerber/.*-gerbers\.zip|assembly/.*-(?:pos-front|pos-back|cpl-jlcpcb)\.csv|)"
    R"(bom/(?:bom|bom-jlcpcb|cpl-jlcpcb|bom-mouser|bom-digikey)\.csv|odb/.*\.odb\.tgz|ipc2581/.*\.xml)";

std::vector<std::string> parts_without_number(const Json& lines) {
  std::vector<std::string> parts;
  for (const Json& line : lines.items()) {
    const auto is_missing = [&](const char* number) { return line[number].as_text().empty(); };
    if (!line["purchase"].is_false() && std::ranges::all_of(std::array{"mpn", "mouser", "digikey", "lcsc"}, is_missing))
      std::ranges::copy(text_items(line["designators"]), std::back_inserter(parts));
  }
  return parts;
}

Json tidy_silkscreen(HandlerContext& context, const DesignLook& before, BoardFaults& failed) {
  Json tidied = move_designators_off_pads(context, before, {});
  if (tidied["errorCode"] == Json("another_version"))  // the board of another version is only read
    tidied.set("note", tidied["error"]);
  else if (tidied["success"].is_false())
    failed.add_issue("silkscreen_prep", tidied["error"]);
  return tidied;
}

// What the answer tells of each step.

Json told_silkscreen(const FabFiles& set, Json tidied) {
  if (tidied["success"].is_true()) add_silkscreen_now(set.context, set.look, {}, tidied);
  Json told = Json::object();
  for (const std::string_view key : {"moved", "before", "after", "stillOnPads"}) told.set(key, tidied[key]);
  copy_known(tidied, {"note"}, told);
  return told;
}

Json write_bill(FabFiles& set, const std::string& folder) {
  const Json bill = set.bill("bom", set.look.has_no_schematic() ? write_board_bill : write_design_bill, folder);
  if (const std::vector<std::string> parts = parts_without_number(bill["lines"]); !parts.empty())
    set.found.notes.push_back("Without an order number: " + join(parts, ", "));
  return Json::object({{"lines", bill["lineCount"]}, {"fittedParts", bill["fittedParts"]}});
}

Json write_format(FabFiles& set, const std::string& format, const std::string& folder) {
  Json request = set.request_for(fill("{}/{}", {folder, format}));
  const Json answer = set.run("export_" + format, [&] {
    if (format == "ipc2581") return write_ipc2581(set.look, request, set.context);
    if (format != "odb") return plain_failure(fill("{} is not a format here: odb or ipc2581", {format}));
    request.set("compression", "tgz");
    return write_odb(set.context, request, set.look.board);
  });
  Json told = Json::object({{"path", answer["path"]}});
  copy_known(answer, {"warning"}, told);
  return told;
}

Json export_manufacturing(const Json& args, HandlerContext& context) {
  const double start = now_secs();
  if (args["expectDocument"].is_null()) {
    const Json design = docs_script_call(context, "asked_design", handing_out(args));
    if (design.contains("candidates")) return design;  // he means another one than the one in front
  }
  const DesignLook before = look_at_board(context, args["expectDocument"]);
  const Json& board = before.board;
  if (board.contains("candidates")) return board;  // of several designs, it isn't known which is meant
  const bool has_board = board["success"].is_true();
  DesignFiles design_files(context, board);
  const std::string name = text_member(board, "documentName", text_arg(args, "expectDocument", "board"));
  const std::string folder = design_files.folder(args, "zurn-manufacturing/" + not_a_device(file_word(name)));
  // An earlier set goes only when there is a board to make the new one of.
  const FolderContent content = content_of(folder, kSetFiles);
  if (has_board && !args["clean"].is_false()) design_files.clear(content.own);

  const Json document = has_board ? board["documentId"] : args["expectDocument"];
  BoardFaults found, failed;
  const bool tidies = !args["silkPrep"].is_false();
  const Json tidied = tidies ? tidy_silkscreen(context, before, failed) : Json();
  const DesignLook look = look_for_order(context, document);  // as it goes into the files
  FabFiles set{context, document, look, found, failed};
  // Without a wiki there are no limits, which is noted.
  const Json vendor = context.addresses().wiki.empty() ? Json() : Json("jlcpcb");
  if (look.board["success"].is_true()) check_board(context, look, Json::object({{"vendor", vendor}}), found);

  Json steps = Json::object();
  if (tidies) steps.set("silkPrep", told_silkscreen(set, tidied));
  const Json gerbers = set.gerbers(folder + "/gerber");
  steps.set("gerbers", Json::object({{"zip", gerbers["path"]}, {"files", gerbers["files"]}}));
  Json placements = set.request_for(folder + "/assembly");
  placements.set("fab", "jlcpcb");
  set.run("export_pos", [&] { return write_placements(look, placements, context); });
  steps.set("bom", write_bill(set, folder + "/bom"));
  for (const Json& format : list_arg(args, "formats")) {
    if (format.is_text())
      steps.set(format.as_text(), write_format(set, format.as_text(), folder));
    else
      ignore_argument("formats", format);
  }
  set.check_for_changes();

  if (!content.others.empty())  // such as an order of the board before its last correction
    found.notes.push_back("The folder also holds what is not of this set: " + eda::some_of(content.others, ", "));
  const bool complete = failed.issues.empty();
  Json reply = Json::object({{"success", complete},
                             {"mutated", tidied["moved"].as_int() > 0},
                             {"documentName", board["documentName"]},
                             {"documentId", board["documentId"]},
                             {"outputDir", folder},
                             {"files", content_of(folder, kSetFiles).files},
                             {"steps", steps},
                             {"issues", failed.issues},
                             {"boardIssues", found.issues},
                             {"notes", found.notes},
                             {"dialogs", Json::array()},
                             {"elapsedSec", round_to(now_secs() - start, 1)},
                             {"errorCode", complete ? Json() : Json("manufacturing_incomplete")},
                             {"_hint", has_board ? kHint : kNoBoardHint}});
  design_files.tell(reply);
  add_copies(set.copies, reply);
  return reply;
}

}  // namespace

VerbTable manufacturing_verbs() {
  return {{.name = "bom", .handler = writes<write_design_bill>, .turn = Turn::reads},
          {.name = "export_manufacturing", .handler = export_manufacturing, .turn = Turn::keeps},
          {.name = "export_pos", .handler = writes<write_placements>, .turn = Turn::reads}};
}
