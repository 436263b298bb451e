// The board report: what it needs beyond the other checks, and the file for its page (eda-checks/report_page.cpp).

#include "bridge/checks/check_run.h"
#include "bridge/common/design_files.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/board_bodies.h"
#include "bridge/schematic/design_comparison.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

constexpr std::string_view kFolder = "zurn-board-report";

/// What Fusion shows of the board, as a PNG in base64; null when it gives none.
Json board_picture(CheckRun& run) {
  // Empty arguments, so that a folder named by the caller is for the page alone.
  const std::string path = export_output_dir(run.context, Json::object(), kFolder) + "/board.png";
  remove_entry(path);  // else an earlier board's could be taken for this one's
  // The reply isn't looked at: as the old file is gone, a readable one afterwards is the sign that
  // the export worked.
  run.context.addin(
      "export_board_image",
      Json::object(
          {{"expectDocument", run.look.board["documentId"]}, {"outputPath", path}, {"dpi", 150}, {"preset", "all"}}));
  const FileText picture = read_file(path);
  return picture ? Json(base64_encode(picture.text)) : Json();
}

}  // namespace

void add_report_companions(CheckRun& run) {
  add_bodies(run);
  // An unknown vendor or a failed download costs the report its limits, not the whole run.
  where_possible([&] { add_limits_of(text_arg(run.args, "vendor", "jlcpcb"), run); });
  if (run.look.board["drc"]["success"].is_true()) run.input.set("drc", run.look.board["drc"]);
  if (Json picture = board_picture(run); picture.is_text()) run.input.set("picture", std::move(picture));
  // Goes into the input's own args, which were made before this step; run.args stay without a
  // title.
  if (run.args["title"].is_null()) run.input.member("args").set("title", run.look.board["documentName"]);
  if (run.look.schematic["success"].is_true()) run.input.set("comparison", compare_designs(run.look));
}

Json write_report(CheckRun& run, Json result) {
  // Without a page there is nothing to write, so a failure of the engine passes through unchanged.
  if (!result["text"].is_text()) return result;
  const std::string page = result["text"].as_text();
  // The page goes to the file, and the caller gets its path instead of the whole text.
  result.erase("text");
  const std::string stem = safe_file_stem(text_member(run.look.board, "documentName", "board"));
  DesignFiles files(run.context, run.look.board);
  const std::string path = fill("{}/{}-report.html", {files.folder(run.args, std::string(kFolder)), stem});
  try {
    files.write(path, page);
  } catch (Refusal& refusal) {
    // The refusal takes the place of the whole result, findings included.
    return std::move(refusal.reply);
  }
  files.tell(result);
  result.set("path", path);
  result.set("sizeBytes", page.size());
  // Tells whether the input held a `drc`, so the input must still be whole after the engine's run.
  result.set("drcStoredInBoard", run.input.contains("drc"));
  return result;
}
