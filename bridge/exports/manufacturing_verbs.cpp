// What a board house needs: placement files, the bill of materials, and both with the
// Gerbers and more in one folder.

#include <algorithm>
#include <array>
#include <filesystem>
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
#include "core/system/files.h"
#include "core/system/paths.h"
#include "eda-checks/fabrication/board_faults.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kHint =
    "Gerbers and drill are the zip under gerber/; assembly/ has pick and place (and JLCPCB's CPL); bom/ has the order "
    "files. silkPrep:false leaves the silkscreen as drawn. boardIssues are to be mended before the board is made, and "
    "a person judges the notes.";
constexpr std::string_view kNoBoardHint =
    "The board could not be read, so nothing was cleaned away: files may list an earlier set. Open the board and name "
    "it in expectDocument.";

/// The files of a set: where they lie and how their names end.
struct SetFile {
  std::string_view folder, ending;
};
constexpr SetFile kSetFiles[] = {
    {"gerber", "-gerbers.zip"},
    {"assembly", "-pos-front.csv"},
    {"assembly", "-pos-back.csv"},
    {"assembly", "-cpl-jlcpcb.csv"},
    {"bom", "bom.csv"},
    {"bom", "bom-jlcpcb.csv"},
    {"bom", "cpl-jlcpcb.csv"},
    {"bom", "bom-mouser.csv"},
    {"bom", "bom-digikey.csv"},
    {"odb", ".odb.tgz"},
    {"ipc2581", ".xml"},
};

/// Takes away what an earlier set of the design left. Everything else stays.
void clean(const fs::path& folder, DesignFiles& files) {
  std::error_code ignored;
  std::vector<fs::path> old;
  for (const SetFile& file : kSetFiles)
    for (const fs::directory_entry& entry : fs::directory_iterator(folder / file.folder, ignored))
      if (entry.is_regular_file(ignored) && path_text(entry.path().filename()).ends_with(file.ending))
        old.push_back(entry.path());
  files.clear(old);
}

std::vector<std::string> files_below(const fs::path& folder) {
  std::vector<std::string> files;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error), end;
       !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    if (!entry->is_directory(ignored)) files.push_back(path_text(entry->path().lexically_relative(folder)));
  }
  std::ranges::sort(files);
  return files;
}

/// Such as an earlier order, which may be of the board before its last correction.
std::vector<std::string> not_of_set(std::vector<std::string> files) {
  std::erase_if(files, [](const std::string& file) {
    return file.ends_with(".bak") || std::ranges::any_of(kSetFiles, [&](const SetFile& own) {
             return file.starts_with(fill("{}/", {own.folder})) && file.ends_with(own.ending);
           });
  });
  return files;
}

std::vector<std::string> parts_without_number(const Json& lines) {
  std::vector<std::string> parts;
  for (const Json& line : lines.items()) {
    const auto is_missing = [&](const char* number) { return line[number].as_text().empty(); };
    if (!line["purchase"].is_false() && std::ranges::all_of(std::array{"mpn", "mouser", "digikey", "lcsc"}, is_missing))
      std::ranges::copy(text_items(line["designators"]), std::back_inserter(parts));
  }
  return parts;
}

/// One set of files. Every step runs, whatever became of the one before.
class ManufacturingSet {
 public:
  ManufacturingSet(HandlerContext& context, const Json& expect_document, std::string folder)
      : context_(context), document_(expect_document), folder_(std::move(folder)) {}

  void tidy_silkscreen(const DesignLook& before) {
    silkscreen_ = move_designators_off_pads(context_, before, {});
    if (silkscreen_["errorCode"] == Json("older_version_open"))  // the board of another version is only read
      silkscreen_.set("note", silkscreen_["error"]);
    else if (silkscreen_["success"].is_false())
      failed.add_issue("silkscreen_prep", silkscreen_["error"]);
    changed_board = silkscreen_["moved"].as_int() > 0;
  }

  void tell_silkscreen() {
    if (silkscreen_["success"].is_true()) add_silkscreen_now(context_, look_, {}, silkscreen_);
    Json& record = steps.set("silkPrep", Json::object());
    for (const std::string_view key : {"moved", "before", "after", "stillOnPads"}) record.set(key, silkscreen_[key]);
    copy_known(silkscreen_, {"note"}, record);
  }

  /// Looks at the design as it goes into the files.
  void check_board() {
    look_ = look_for_order(context_, document_);
    if (!look_.board["success"].is_true()) return;
    // Without a wiki there are no limits, which is noted.
    const Json vendor = context_.addresses().wiki.empty() ? Json() : Json("jlcpcb");
    ::check_board(context_, look_, Json::object({{"vendor", vendor}}), found);
  }

  void check_for_changes() {
    const Json asked = Json::object({{"expectDocument", look_.board["documentId"]}, {"withDrawing", true}});
    if (look_.board["success"].is_true()) found.add_change(context_.addin("board_info", asked), look_);
  }

  void write_gerbers() {
    const GerberZip zip = ::write_gerbers(context_, request_for("gerber"), look_.board);
    add_copies(zip.answer, copies);
    if (zip.path.is_null()) failed.add_issue("export_gerbers", zip.error, zip.hint);
    steps.set("gerbers", Json::object({{"zip", zip.path}, {"files", zip.files}}));
  }

  void write_placement() {
    Json request = request_for("assembly");
    request.set("fab", "jlcpcb");
    take_over("export_pos", answer_of([&] { return write_placements(look_, request, context_); }));
  }

  void write_bill() {
    const auto write = look_.has_no_schematic() ? write_board_bill : write_design_bill;
    const Json answer = answer_of([&] { return write(look_, request_for("bom"), context_); });
    take_over("bom", answer);
    found.add_bill(answer);
    if (const std::vector<std::string> parts = parts_without_number(answer["lines"]); !parts.empty())
      found.notes.push_back("Without an order number: " + join(parts, ", "));
    steps.set("bom", Json::object({{"lines", answer["lineCount"]}, {"fittedParts", answer["fittedParts"]}}));
  }

  void write_format(const std::string& format) {
    const Json answer = export_format(format);
    if (answer["success"].is_false()) failed.add_issue("export_" + format, answer["error"], answer["_hint"]);
    add_copies(answer, copies);
    Json& record = steps.set(format, Json::object({{"path", answer["path"]}}));
    if (answer.contains("warning")) record.set("warning", answer["warning"]);
  }

  Json steps = Json::object();
  BoardFaults failed;  // steps, so that files are missing
  BoardFaults found;   // what is wrong with the board, whose files are written all the same
  Json copies;         // `keptCopies` of the steps
  bool changed_board = false;

 private:
  Json request_for(std::string_view subfolder) const {
    return Json::object({{"expectDocument", document_}, {"outputDir", fill("{}/{}", {folder_, subfolder})}});
  }

  /// What a step's answer tells of the whole set.
  void take_over(std::string_view step, const Json& answer) {
    add_copies(answer, copies);
    if (!answer["success"].is_true()) failed.add_issue(step, answer["error"]);
    if (answer.contains("warning")) found.notes.push_back(answer["warning"]);
  }

  Json export_format(const std::string& format) {
    if (format == "ipc2581") return answer_of([&] { return write_ipc2581(look_, request_for(format), context_); });
    if (format != "odb") return plain_failure(fill("{} is not a format here: odb or ipc2581", {format}));
    Json request = request_for(format);
    request.set("compression", "tgz");
    return write_odb(context_, request, look_.board);
  }

  HandlerContext& context_;
  const Json document_;
  const std::string folder_;
  Json silkscreen_;
  DesignLook look_;
};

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
  if (has_board && !args["clean"].is_false()) clean(folder, design_files);
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) return write_failed(folder, error.message());

  ManufacturingSet set(context, has_board ? board["documentId"] : args["expectDocument"], folder);
  const bool tidies = !args["silkPrep"].is_false();
  if (tidies) set.tidy_silkscreen(before);
  set.check_board();
  if (tidies) set.tell_silkscreen();
  set.write_gerbers();
  set.write_placement();
  set.write_bill();
  for (const Json& format : list_arg(args, "formats"))
    format.is_text() ? set.write_format(format.as_text()) : ignore_argument("formats", format);
  set.check_for_changes();

  const std::vector<std::string> files = files_below(folder);
  if (const std::vector<std::string> others = not_of_set(files); !others.empty())
    set.found.notes.push_back("The folder also holds what is not of this set: " + eda::some_of(others, ", "));
  const bool complete = set.failed.issues.empty();
  Json reply = Json::object({{"success", complete},
                             {"mutated", set.changed_board},
                             {"documentName", board["documentName"]},
                             {"documentId", board["documentId"]},
                             {"outputDir", folder},
                             {"files", files},
                             {"steps", set.steps},
                             {"issues", set.failed.issues},
                             {"boardIssues", set.found.issues},
                             {"notes", set.found.notes},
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
  return {{.name = "bom", .handler = handle_bom, .turn = Turn::reads},
          {.name = "export_manufacturing", .handler = export_manufacturing, .turn = Turn::keeps},
          {.name = "export_pos", .handler = handle_export_pos, .turn = Turn::reads}};
}
