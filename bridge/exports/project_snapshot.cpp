/*
 * Copies the open design into a folder as EAGLE sources, PNG pictures and PDF files.
 * project_snapshot finds the design, makes the folder and takes one Snapshot through its steps:
 * sources, sheet pictures, PDFs, reply. The picture steps gather the pages that write_pdfs joins,
 * so it has to run after them, and reply comes last because it reports the lists that all steps
 * fill. A step that fails leaves a note instead of ending the run, and one finished file is enough
 * for success.
 */
#include "bridge/exports/project_snapshot.h"

#include "bridge/common/open_designs.h"
#include "bridge/exports/design_pictures.h"
#include "bridge/schematic/schematic.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

/// The copy as it grows. What can't be made is noted, and the rest goes on.
class Snapshot {
 public:
  Snapshot(HandlerContext& context, const Json& design, std::string folder, const std::string& stem)
      : context_(context),
        design_(design),
        id_(design["documentId"].as_text()),
        folder_(std::move(folder)),
        stem_(stem) {}

  void copy_sources() {
    copy_source("schematic", "sch");
    // True means that the board is open, not that its export worked, so a board whose .brd failed
    // still gets its picture.
    if (copy_source("board", "brd")) picture_the_board();
  }

  void picture_sheets() {
    // No note here: copy_sources has already noted that no schematic is open.
    if (open_document_of_kind(design_, "schematic").is_null()) return;
    const Json hierarchy = run_sch_verb(context_, "sch_hierarchy", Json::object({{"expectDocument", id_}}));
    // Sheets count from 1. One that can't be drawn is noted and left out, and the PDF holds the
    // others in order.
    for (std::size_t sheet = 1; sheet <= sheet_count(hierarchy); ++sheet) {
      const DesignPicture picture = picture_sheet(context_, id_, sheet, folder_, stem_ + "-sheet");
      if (picture)
        add_page(sheets_, picture.page);
      else
        notes_.push_back(fill("sheet {}: {}", {std::to_string(sheet), picture.problem}));
    }
  }

  void write_pdfs() {
    write_pages(sheets_, "schematic");
    write_pages(board_, "board");
  }

  // A finished PDF stands both in `files` and under `pdfs`. `skipped` is null unless the caller
  // turned PDFs off; a PDF that failed is told in `notes`.
  Json reply(bool with_pdfs) const {
    return Json::object({
        {"success", !files_.empty()},
        {"folder", folder_},
        {"files", files_},
        {"pdfs", Json::object({{"made", pdfs_}, {"skipped", with_pdfs ? Json() : Json("pdfs:false")}})},
        {"notes", notes_},
        {"design", design_["name"]},
        {"documentId", id_},
        {"_hint",
         "A plain-file copy of the design beside Fusion's own cloud versions: EAGLE XML of the schematic and board, a "
         "PNG per sheet and of the board, and PDFs of them. Save a cloud version with fusion_save_document."},
    });
  }

 private:
  // The ending brings its own dot or dash: folder D:/out and stem amp make D:/out/amp.sch from
  // ".sch" and D:/out/amp-board.png from "-board.png".
  std::string path(std::string_view ending) const { return fill("{}/{}{}", {folder_, stem_, ending}); }

  /// False when no such document of the design is open.
  bool copy_source(std::string_view kind, std::string_view extension) {
    if (open_document_of_kind(design_, kind).is_null()) {
      notes_.push_back(fill("no {} open, so no .{}", {kind, extension}));
      return false;
    }
    // The add-in gets the full path to write to; here its answer alone decides whether that path
    // is listed as a file.
    const std::string target = path(fill(".{}", {extension}));
    const Json answer =
        context_.addin("export_eagle_source", Json::object({{"outputPath", target}, {"expectDocument", id_}}));
    if (answer["success"].is_true())
      files_.push_back(target);
    else
      notes_.push_back(fill("{}: {}", {extension, opt_text_member(answer, "error").value_or("export failed")}));
    return true;
  }

  void picture_the_board() {
    const DesignPicture picture = picture_board(context_, id_, path("-board.png"));
    if (picture)
      add_page(board_, picture.page);
    else
      notes_.push_back("board image: " + picture.problem);
  }

  // The picture is listed at once, so it stays in the reply even when the PDF made from it fails
  // later.
  void add_page(std::vector<PdfPage>& pages, const PdfPage& page) {
    files_.push_back(path_text(page.picture));
    pages.push_back(page);
  }

  void write_pages(const std::vector<PdfPage>& pages, std::string_view what) {
    // Without pages there is no PDF. Why a picture failed has been noted where it was taken.
    if (pages.empty()) return;
    const std::string target = path(fill("-{}.pdf", {what}));
    // write_pdf answers with the problem as text; an empty text means that the file was written.
    if (const std::string problem = write_pdf(target, pages); !problem.empty()) {
      notes_.push_back(fill("{} pdf: {}", {what, problem}));
      return;
    }
    pdfs_.push_back(target);
    files_.push_back(target);
  }

  // Context and design are only referred to, so both must outlive the snapshot.
  HandlerContext& context_;
  const Json& design_;
  const std::string id_;
  const std::string folder_;
  const std::string stem_;
  std::vector<PdfPage> sheets_, board_;
  std::vector<std::string> files_, pdfs_, notes_;
};

/// A folder of this moment's own, below the caller's folder or the user's documents.
std::string snapshot_folder(HandlerContext& context, const Json& args, const std::string& stem) {
  // The design's name is a folder level only in the default place; below the caller's outputDir
  // the timed folder comes directly. Slashes at the end are taken off, since the join below adds
  // one.
  std::string base =
      arg_path(args, "outputDir")
          .value_or(fill("{}/Documents/Zurn Snapshots/{}", {path_text(context.host().home_dir()), stem}));
  while (base.ends_with('/')) base.pop_back();
  const std::string label = safe_file_stem(text_arg(args, "label"));
  // Label "v2" gives a folder named by local date and time with -v2 behind it; without a label the
  // dash goes too.
  return fill("{}/{}{}", {base, local_time_text(now_secs(), "%Y-%m-%d_%H%M%S"), label.empty() ? "" : "-" + label});
}

}  // namespace

Json project_snapshot(const Json& args, HandlerContext& context) {
  const Json design = open_design_files(context, handing_out(args));
  if (!design["success"].is_true()) return design;
  const std::string stem = safe_file_stem(design["name"].as_text());
  const std::string folder = snapshot_folder(context, args, stem);
  // With an error_code the call reports instead of throwing, and a folder that exists already is
  // no error. A failure here ends the run, as nothing could be written.
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) return failure("write_failed", fill("{}: {}", {folder, error.message()}));

  // PDFs are made unless `pdfs` is explicitly false.
  const bool with_pdfs = !args["pdfs"].is_false();
  Snapshot snapshot(context, design, folder, stem);
  snapshot.copy_sources();
  snapshot.picture_sheets();
  if (with_pdfs) snapshot.write_pdfs();
  return snapshot.reply(with_pdfs);
}
