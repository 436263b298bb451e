/*
 * Exports from Fusion what a GLB is made of: STEP file, silkscreen pictures, Eagle board and fab
 * zip, named after the GLB and put beside it. `export_glb_sources` first brings the 3D board to
 * the front for STEP and silkscreen, then the 2D board for the other two, and at the end the 3D
 * board again. Only a failed STEP export stops the run; the others leave their path empty and a
 * note in `GlbSources`. `GlbPath` makes the names, and its path ends in ".glb" in any case of
 * letters.
 */
#include "bridge/exports/glb/glb_sources.h"

#include <filesystem>

#include "bridge/common/design_files.h"
#include "bridge/common/design_views.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/glb/export_record.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/base/zip.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kEnding = ".glb";
constexpr const char* kSaidOfDesign[] = {"documentName", "documentId", "warnings"};

std::string reason(const Json& answer) { return opt_text_member(answer, {"error", "message"}).value_or("None"); }

/// The answer of that command. What somebody has changed in the file stays in a copy.
Json write_source(HandlerContext& context, std::string_view command, const Json& args, GlbSources& sources) {
  const std::string& path = args["outputPath"].as_text();
  const Json answer = keeping_changes(context, {path}, [&] { return context.addin(command, args); });
  add_copies(answer, sources.copies);
  return answer;
}

std::string export_step(HandlerContext& context, const std::string& path, GlbSources& sources) {
  const Json answer = write_source(context, "export_step", Json::object({{"outputPath", path}}), sources);
  copy_known(answer, kSaidOfDesign, sources.design);
  if (answer["success"].is_true()) return path;
  // Throws, because no GLB can be made without the STEP file. The add-in's answer goes along under
  // "step".
  refuse_plainly(
      "STEP export failed: " + reason(answer),
      {{"step", answer}, {"_hint", "The active design must be a 3D Design product (fusion_show_3d_board first)."}});
}

void capture_silkscreen(HandlerContext& context, const GlbPath& glb, GlbSources& sources) {
  const auto capture = [&](std::string_view side) {
    const std::string path = glb.sibling(fill("_silk_{}.png", {side}));
    const Json picture = Json::object({{"outputPath", path}, {"layer", side}});
    const Json answer = write_source(context, "take_silkscreen_screenshot", picture, sources);
    return answer["success"].is_true() ? std::optional(path) : std::nullopt;
  };
  // One side is enough: the note is written only when both pictures failed.
  sources.silk_top = capture("top");
  sources.silk_bottom = capture("bottom");
  if (!sources.silk_top && !sources.silk_bottom)
    sources.silk_note = "silkscreen capture unavailable on this design; GLB built without a baked silk texture.";
}

/// By way of the temporary folder: beside the GLB may lie the user's own board of that name.
void export_board(HandlerContext& context, const std::string& path, GlbSources& sources) {
  const std::string copy =
      path_text(context.host().temp_dir() /
                fill("zurn-glb-{}.brd", {std::to_string(static_cast<std::int64_t>(now_secs() * 1e6))}));
  const Json answer = context.addin("export_eagle_source", Json::object({{"outputPath", copy}}));
  const FileText board = read_file(copy);
  // Removed before the outcome is judged, so the temporary file is gone whether or not the export
  // worked. Its content is in `board` by now.
  remove_entry(copy);
  const bool exported = answer["success"].is_true();
  // The problem is empty only after a successful write. Otherwise it names the first thing that
  // failed: the export, the reading of the temporary file or the writing.
  const KeptFile written = exported && board ? write_file_keeping_old(path, board.text)
                                             : KeptFile{exported ? read_problem(board) : reason(answer), {}};
  if (!written.problem.empty()) {
    sources.board_note = "board (.brd) export failed, so no footprint/symbol JSON: " + written.problem;
    return;
  }
  sources.board = path;
  // Here the note isn't a failure: `board` is set, and the note tells where the earlier file went.
  if (written.backup) sources.board_note = "another board lay there, and is now " + *written.backup;
}

/// Nothing when there is a usable zip at `path` afterwards, else why not.
std::optional<std::string> export_gerbers(HandlerContext& context, const std::string& path, GlbSources& sources) {
  const fs::path folder =
      context.host().temp_dir() / fill("zurn-fab-{}", {std::to_string(static_cast<std::int64_t>(now_secs() * 1000))});
  const Json answer = context.addin("export_gerbers", Json::object({{"outputDir", path_text(folder)}}));
  // The path of the zip may stand under "data" or at the top level of the answer. An empty one
  // counts as a failure, even if the answer claims success.
  const std::string written = text_member(answer["data"], "zipPath", answer["zipPath"].as_text());
  if (!answer["success"].is_true() || written.empty()) return "Gerber export failed: " + reason(answer);

  const FileText zip = read_file(written);
  const Json copied = zip ? write_keeping_changes(context, path, zip.text) : plain_failure(read_problem(zip));
  if (!copied["success"].is_true()) return "could not copy the fab zip: " + copied["error"].as_text();
  add_copies(copied, sources.copies);
  remove_entry(written);
  remove_tree(folder);
  try {
    // Reads the same bytes that were just written to `path`. When they are damaged the file stays
    // there, but `fab_zip` remains unset, so later steps treat it as not included.
    sources.fab_zip = read_fab_zip(path, zip.text);
  } catch (const ZipError& broken) {
    return fill("fab zip written but unreadable: read zip {}: {}", {path, broken.what()});
  }
  return std::nullopt;
}

}  // namespace

std::optional<GlbPath> GlbPath::from(const Json& args) {
  // The name parts are cut at "/" later on, so backslashes are turned first.
  const std::string given = replace_all(arg_str(args, {"outputPath", "output_path"}).value_or(""), "\\", "/");
  if (given.empty()) return std::nullopt;
  std::string path = path_text(absolute_path(given));  // Fusion has another working folder
  // "C:\out\Board" becomes "C:/out/Board.glb", while "Board.GLB" keeps its ending as typed.
  if (!ascii_lower(path).ends_with(kEnding)) path += kEnding;
  return GlbPath(std::move(path));
}

std::string GlbPath::sibling(std::string_view ending) const {
  // Cuts by length, which relies on `from` having made sure of the four characters.
  // "C:/out/Board.glb" with "-fab.zip" gives "C:/out/Board-fab.zip".
  return path_.substr(0, path_.size() - kEnding.size()).append(ending);
}

// The position of the last "/" is the same in both strings, as the ending that was cut has none:
// "C:/out/Board.glb" gives "Board".
std::string GlbPath::design_name() const { return sibling("").substr(path_.rfind('/') + 1); }

GlbSources export_glb_sources(HandlerContext& context, const GlbPath& glb, const Json& args) {
  // What is in front gets exported, and a library's run or another export would put something else there.
  const EditorTurn turn;

  GlbSources sources;
  Json::Array shown{context.addin("show_3d_board")};  // fails for a plain 3D design, which can be exported as it is
  sources.step = export_step(context, glb.sibling(".step"), sources);
  // These three options are on unless the caller passes false; a missing one counts as wanted.
  if (!args["silkscreen"].is_false()) capture_silkscreen(context, glb, sources);

  const bool wants_board = !args["board"].is_false(), wants_gerbers = !args["gerbers"].is_false();
  if (wants_board || wants_gerbers) shown.push_back(context.addin("show_2d_board"));
  if (wants_board) export_board(context, glb.sibling(".brd"), sources);
  // The note is empty after success, else it holds the reason, which the export record repeats.
  sources.gerbers_note =
      wants_gerbers ? export_gerbers(context, glb.sibling("-fab.zip"), sources) : "gerbers:false was passed";
  if (wants_board || wants_gerbers) shown.push_back(context.addin("show_3d_board"));
  // Comes last, since the exports above take what is in front and closing a view earlier could
  // change that.
  for (const Json& answer : shown) close_new_views(context, answer);
  return sources;
}
