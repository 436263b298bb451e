/*
 * Draws each sheet of an open design as a picture and binds the pictures into one PDF file, then
 * puts the board into a second one if asked. export_pdf settles the design and the paths, and
 * passes the work as a callback to the function that looks after the files written; write_files
 * does the drawing. Trouble with a sheet ends the export with a failure, whereas trouble with the
 * board is told in a reply that still counts as a success.
 */
#include "bridge/exports/export_pdf.h"

#include <system_error>

#include "bridge/common/design_files.h"
#include "bridge/common/open_designs.h"
#include "bridge/exports/design_pictures.h"
#include "bridge/schematic/schematic.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

/// For the pictures on their way into the PDF file; gone with them at the end.
class PictureFolder {
 public:
  // The random part keeps two exports from sharing a folder, which matters because the destructor
  // removes the whole tree.
  explicit PictureFolder(const fs::path& temp_dir) : path_(temp_dir / ("zurn-pdf-" + random_hex_id())) {
    fs::create_directories(path_);
  }
  ~PictureFolder() { remove_tree(path_); }
  PictureFolder(const PictureFolder&) = delete;
  PictureFolder& operator=(const PictureFolder&) = delete;

  std::string path() const { return path_text(path_); }

 private:
  fs::path path_;
};

/// The sheets' path without any ".pdf" at its end, then "-board.pdf".
std::string board_pdf_path(std::string path) {
  while (path.ends_with(".pdf")) path.resize(path.size() - 4);
  // Both "plan.pdf" and "plan.pdf.pdf" become "plan-board.pdf", which differs from the sheets' own
  // path. The ending is compared by case, so "plan.PDF" becomes "plan.PDF-board.pdf".
  return path + "-board.pdf";
}

/// Empty on success, else what went wrong.
std::string export_board(HandlerContext& context, const Json& design, const std::string& folder,
                         const std::string& path) {
  if (open_document_of_kind(design, "board").is_null()) return "no board open";
  const DesignPicture board = picture_board(context, design["documentId"].as_text(), folder + "/board.png");
  return board ? write_pdf(path, {board.page}) : board.problem;
}

constexpr const char* kHint =
    "One page per sheet, rendered by Fusion's own EXPORT IMAGE at about 3000 px wide; board:true adds the board (all "
    "layers) as a second PDF.";

Json write_files(HandlerContext& context, const Json& args, const Json& design, const std::string& path) {
  const std::string &name = design["name"].as_text(), &id = design["documentId"].as_text();
  const Json hierarchy = run_sch_verb(context, "sch_hierarchy", Json::object({{"expectDocument", id}}));
  if (!hierarchy["success"].is_true()) return hierarchy;
  // Has to live until both PDF files are written, as the pages refer to their pictures by path.
  // The early returns below remove the folder too.
  const PictureFolder pictures(context.host().temp_dir());
  std::vector<PdfPage> pages;
  for (std::size_t sheet = 1; sheet <= sheet_count(hierarchy); ++sheet) {
    const DesignPicture picture = picture_sheet(context, id, sheet, pictures.path(), "sheet");
    // Returns before write_pdf, so a sheet that can't be drawn doesn't lead to a PDF file with a
    // page missing.
    if (!picture) return failure("render_failed", fill("sheet {}: {}", {std::to_string(sheet), picture.problem}));
    pages.push_back(picture.page);
  }
  if (const std::string problem = write_pdf(path, pages); !problem.empty()) return failure("write_failed", problem);

  std::error_code unreadable;
  // With the error code this doesn't throw, and a size that can't be read is told as 0 in a reply
  // that still succeeds.
  const std::uintmax_t size = fs::file_size(path, unreadable);
  const std::string board_path = board_pdf_path(path);
  const bool board_wanted = args["board"].is_true();
  // Runs after the sheets' PDF is written, so a board that fails leaves that file in place. The
  // problem then goes into boardError, and boardPdf stays null.
  const std::string board_problem = board_wanted ? export_board(context, design, pictures.path(), board_path) : "";
  const bool board = board_wanted && board_problem.empty();
  Json reply = success({{"documentName", name},
                        {"documentId", id},
                        {"pdfPath", path},
                        {"sheets", pages.size()},
                        {"outputBytes", unreadable ? 0 : size},
                        {"board", board},
                        {"boardPdf", board ? Json(board_path) : Json()},
                        {"assembly", false},
                        {"fabrication", false}});
  if (!board_problem.empty()) reply.set("boardError", board_problem);
  reply.set("_hint", kHint);
  return reply;
}

}  // namespace

Json export_pdf(const Json& args, HandlerContext& context) {
  if (args["assembly"].is_true() || args["fabrication"].is_true())
    return failure("not_supported",
                   "Fusion has no assembly-drawing or fabrication-print output; ask for sheets and board (the "
                   "composite) only");
  const Json design = open_design_files(context, handing_out(args));
  if (!design["success"].is_true()) return design;
  const Json named = Json::object({{"expectDocument", design["documentId"]}});
  DesignFiles files(context, docs_script_call(context, "asked_design", named));
  const std::optional<std::string> asked = arg_path(args, "output");
  const std::string path = asked ? *asked
                                 : files.path(fill("{}/Documents/{}.pdf", {path_text(context.host().home_dir()),
                                                                           safe_file_stem(design["name"].as_text())}));
  const std::string whole = path_text(absolute_path(path));
  // Both paths are named before the work starts, even if no board was asked for, so they cover
  // whatever the callback may write.
  const std::vector<std::string> written = {whole, board_pdf_path(whole)};
  const auto write = [&] { return write_files(context, args, design, path); };
  // A path that the caller named goes through keeping_changes, the default one through the
  // DesignFiles object that made it.
  return asked ? keeping_changes(context, written, write) : files.let_write(written, write);
}
