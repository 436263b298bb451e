// Verbs that create, copy, rename, remove and edit the footprints of a library.

#include "bridge/common/library_edit.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "eda-checks/engine.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/footprint_builder.h"
#include "lbr/footprint_editor.h"
#include "lbr/footprint_reader.h"
#include "lbr/new_library.h"
#include "lbr/rename_footprint.h"
#include "lbr/xml.h"

namespace {

Json create_footprint(LibraryDraft& library, const Json& args) {
  return lbr::lbr_create_footprints(library.root, args);
}

// Source and target are the same tree, so a new name is required here, while copy_from_other can
// keep the old one.
Json copy_within(LibraryDraft& library, const Json& args) {
  return lbr::lbr_copy_footprint(library.root, library.root, required_text_arg(args, {"from"}),
                                 required_text_arg(args, {"to"}));
}

Json copy_from_other(LibraryDraft& library, const Json& args) {
  const std::string from = required_text_arg(args, {"from"});
  const std::string from_path = replace_all(required_text_arg(args, {"fromLib"}), "\\", "/");
  const FileText file = read_text_file(from_path);
  // Thrown, not returned, so that an unreadable source ends the edit in the same way as a refusal
  // from the lbr calls.
  if (!file) throw lbr::LbrError::refused(fill("fromLib {}: {}", {from_path, file.problem}));
  // Without `to` the copy keeps its name. The parsed source is a temporary that is gone after this
  // statement, so the copy must not hold on to anything in it.
  return lbr::lbr_copy_footprint(library.root, lbr::lbr_parse(file.text), from, arg_str(args, "to").value_or(from));
}

// Two libraries are in play, so edit_library is told that the one to edit stands under toLib. It
// may be created if it does not exist; fromLib is only read, by copy_from_other.
Json xcopy_footprint(const Json& posted, HandlerContext&) {
  const Json args = under_missing_name(posted, "libraryPath", {"fromLib", "toLib"});
  return edit_library(args, {.may_create = true, .path_key = "toLib", .path_name = "toLib (the destination .lbr)"},
                      copy_from_other);
}

Json rename_footprint(LibraryDraft& library, const Json& args) {
  return lbr::lbr_rename_footprint(library.root, required_text_arg(args, {"from"}), required_text_arg(args, {"to"}));
}

Json remove_footprint(LibraryDraft& library, const Json& args) {
  return lbr::lbr_remove_footprint(library.root, required_text_arg(args, {"footprintName", "name"}));
}

constexpr const char* kLandPatternHint =
    "Give the datasheet's RECOMMENDED LAND PATTERN numbers (mm): chip {span, padLength, padWidth}; dual/sot {pins | "
    "leftPins+rightPins, pitch, span, padLength, padWidth}; quad {pins | pinsPerSideX+pinsPerSideY, pitch, span, "
    "spanY?, padLength, padWidth}; bga {rows, cols, pitch, ballPad, missing?}; plus exposedPad {w, h} and body {w, l, "
    "height?}.";
constexpr const char* kPlannedPatternHint =
    "Nothing written. Check padTable (name, x, y, w, h in mm, Y up, pin 1 top-left) against the datasheet, then call "
    "again without dryRun and with libraryPath.";
constexpr const char* kBodyHint =
    "fusion_generate_body {family, ...} writes the STEP. Once a component uses the footprint, "
    "fusion_bind_library_3d {libraryPath, stepPath, deviceset} binds it";

/// Writes the pattern, and adds its own warnings to those of the footprint.
Json write_pattern(lbr::LbrElement& library, const Json& layout) {
  Json data = lbr::lbr_create_footprint(library, layout["name"].as_text(), layout["description"].as_text(), layout);
  // The pattern's warnings come first, then those of the footprint, and the joined list replaces
  // the one in data. When both are empty, data stays as it is.
  Json warnings = layout["warnings"];
  for (const Json& warning : data["warnings"].items()) warnings.push_back(warning);
  if (!warnings.empty()) data.set("warnings", warnings);
  return data;
}

/// What writing the pattern would refuse is refused here, too.
Json planned_pattern(const Json& layout) {
  Json written;
  try {
    // Runs the real write on a new library in memory that is dropped afterwards, so a dry run
    // meets the same refusals of the pattern. The caller's library is not opened, so nothing is
    // learned about what it already holds.
    lbr::LbrElement scratch = lbr::lbr_parse(lbr::lbr_new_library_xml(lbr::kNewLibraryDescription));
    written = write_pattern(scratch, layout);
  } catch (const lbr::LbrError& error) {
    return failure("edit_refused", error.what(), kLandPatternHint);
  }
  // The plan gives only the number of lines, or null when the layout has no list of them, while
  // the pad table is passed on whole for checking.
  const Json& lines = layout["lines"];
  Json plan = success({{"mutated", false},
                       {"dryRun", true},
                       {"name", layout["name"]},
                       {"description", layout["description"]},
                       {"padTable", layout["padTable"]},
                       {"courtyardMm", layout["courtyardMm"]},
                       {"pads", layout["pads"]},
                       {"lines", lines.is_array() ? Json(lines.size()) : Json()},
                       {"engine", layout["engine"]},
                       {"shell", kShell},
                       {"_hint", kPlannedPatternHint}});
  if (written.contains("warnings")) plan.set("warnings", written["warnings"]);
  return plan;
}

Json add_pattern(LibraryDraft& library, const Json& layout) {
  Json data = write_pattern(library.root, layout);
  data.set("libraryState", library.state());
  for (const char* key : {"padTable", "courtyardMm", "engine"}) data.set(key, layout[key]);
  // Only a pattern with a body height is pointed to the next step. `attached` is false because
  // this verb writes the footprint alone.
  if (layout["body"]["height"].is_number())
    data.set("body3d", Json::object({{"attached", false}, {"next", kBodyHint}}));
  return data;
}

Json footprint_from_land_pattern(const Json& args, HandlerContext&) {
  // The layout is worked out before a library is touched, so bad dimensions are answered without
  // opening one. A hint from the engine is kept; the general one on land patterns only fills a
  // gap.
  Json layout = eda::engine_run("footprint_from_land_pattern", Json::object({{"args", args}}), {});
  if (!layout["success"].is_true()) {
    layout.set("shell", kShell);
    if (layout["_hint"].is_null()) layout.set("_hint", kLandPatternHint);
    return layout;
  }
  // Decided before edit_library is called, so a dry run needs no libraryPath.
  if (flag_arg(args, "dryRun")) return planned_pattern(layout);
  // The callback refers to the local layout, which is fine as long as edit_library runs it before
  // returning and does not keep it.
  return edit_library(args, {.may_create = true},
                      [&](LibraryDraft& library, const Json&) { return add_pattern(library, layout); });
}

// Begins with a space because read_footprint puts the pad count in front: eight pads give "8
// pad(s). Pad numbers are ...".
constexpr const char* kReadHint =
    " pad(s). Pad numbers are the package's pad names; a device's connects map them to the symbol's pins "
    "(fusion_library_parts lists the devices). 3D models are named by their Fusion package3d and URN: Fusion places "
    "them itself, so no offset, scale or turn is stored in the library.";

/// Where a footprint is looked for: a library file, or the open board with the libraries that it holds.
struct FootprintSource {
  std::string xml;
  // Becomes `source` in the reply: a libraryPath for a file, or the board's document name for the
  // open board.
  Json origin;
  Json refusal;  // null when there is a text
};

FootprintSource read_library(const std::string& path) {
  FileText file = read_text_file(path);
  if (!file) return {{}, {}, failure("library_unreadable", file.problem, {}, {{"libraryPath", path}})};
  return {std::move(file.text), Json::object({{"libraryPath", path}}), {}};
}

FootprintSource read_open_board(const Json& args, HandlerContext& context) {
  // Refused before Fusion is asked, so that the text never comes from whichever board happens to
  // be in front.
  if (text_arg(args, "expectDocument").empty())
    return {{},
            {},
            failure("bad_args",
                    "libId without libraryPath reads the open board's libraries: expectDocument (the board's "
                    "name) is required")};
  const Json board =
      live_module_call(context, "board_source", Json::object({{"expectDocument", args["expectDocument"]}}));
  // Whatever came instead of a source text is passed on whole as the refusal, with the error it
  // carries.
  if (!board["source"].is_text()) return {{}, {}, board};
  return {board["source"].as_text(), Json::object({{"board", board["documentName"]}}), {}};
}

Json read_footprint(const Json& args, HandlerContext& context) {
  const std::string lib_id = text_arg(args, "libId");
  // Split at the first colon: "My:SOIC-8" is SOIC-8 in library My, and "A:B:C" is B:C in library
  // A. With a colon the `name` argument is not looked at; without one `name` comes first, libId is
  // the fallback, and no library is set.
  const std::size_t colon = lib_id.find(':');
  const auto library = colon == std::string::npos ? std::nullopt : std::optional(lib_id.substr(0, colon));
  const std::string name = library ? lib_id.substr(colon + 1) : arg_str(args, "name").value_or(lib_id);
  if (name.empty())
    return failure("bad_args", "name (with libraryPath) or libId \"Lib:Name\" is required",
                   "fusion_read_footprint {libraryPath:'C:/libs/my.lbr', name:'SOIC-8'} reads a .lbr; "
                   "{libId:'Lib:Name', expectDocument:'<board>'} reads the library the open board embeds.");
  const std::string path = replace_all(arg_str(args, {"libraryPath", "filePath"}).value_or(""), "\\", "/");
  // A path wins over the open board; expectDocument is only looked at when there is none.
  const FootprintSource source = path.empty() ? read_open_board(args, context) : read_library(path);
  if (!source.refusal.is_null()) return source.refusal;
  try {
    Json footprint = lbr::lbr_read_footprint(source.xml, library, name);
    footprint.set("success", true);
    footprint.set("source", source.origin);
    // Repeated at the top level for a file, although `source` has it too; for an open board only
    // `source` tells the origin.
    if (!path.empty()) footprint.set("libraryPath", path);
    footprint.set("_hint", std::to_string(footprint["pads"].size()) + kReadHint);
    return footprint;
  } catch (const lbr::LbrError& error) {
    return failure("footprint_not_found", error.what());
  }
}

constexpr const char* kEditedHint =
    "Edited in place (the old file is the .bak beside it) and preflighted. A library already open in Fusion does not "
    "see the change until it is reopened (fusion_open_lbr); a design's embedded copy updates when its parts are "
    "updated from the library.";
constexpr const char* kNotClean = "the edited library would not open cleanly in Fusion; nothing was written";
// Starts with a space because it is put directly behind kEditedHint, and only when pads were
// renumbered.
constexpr const char* kRenumberedHint =
    " Pins went with their renumbered pads, so each is soldered where it was. Where the old numbers were wrong, join "
    "the pins anew: fusion_add_models {symbolName, models: [{name: the footprint, pinmap}]}.";

// Calls edit_library_file itself instead of going through edits<>, because its reply needs how the
// edit ended, the backup and the footprint as it is afterwards.
Json handle_edit_footprint(const Json& args, HandlerContext&) {
  const std::string path = path_arg(args, {"libraryPath", "lbrPath", "filePath"});
  const std::string name = text_arg(args, "name");
  if (path.empty() || name.empty()) return failure("bad_args", "libraryPath and name (the footprint) are required");

  // Filled inside the callback below, so it has a value only once the edit has gone through there.
  Json footprint;
  const LibraryEdit edit = edit_library_file(path, false, flag_arg(args, "dryRun"), [&](LibraryDraft& library) {
    Json summary = lbr::lbr_edit_footprint(library.root, name, args);
    // Read back from the edited tree written out as XML, so the reply shows what the library would
    // hold, in a dry run too. It has to follow the edit; before it, the old footprint would be
    // shown.
    footprint = lbr::lbr_read_footprint(lbr::lbr_to_xml(library.root), std::nullopt, name);
    return summary;
  });
  using End = LibraryEdit::End;
  // Failures are sorted out first, so that below only a dry run or a written library is left. Two
  // endings get their error text replaced: the reading problem itself, or the sentence that
  // nothing was written.
  if (Json failed = edit_failure(edit, path); !failed.is_null()) {
    if (edit.end == End::unreadable) failed.set("error", edit.problem);
    if (edit.end == End::not_clean) failed.set("error", kNotClean);
    return failed;
  }
  if (edit.end == End::dry_run) return success({{"mutated", false}, {"summary", edit.data}, {"footprint", footprint}});
  // The summary's `renamed` list decides: without entries no pad changed its number, and the
  // advice about pins is left out.
  const bool renumbered = !edit.data["renamed"].items().empty();
  return success({{"mutated", true},
                  {"libraryPath", path},
                  {"backup", edit.backup},
                  {"summary", edit.data},
                  {"footprint", footprint},
                  {"shell", kShell},
                  {"_hint", fill("{}{}{}", {kEditedHint, renumbered ? kRenumberedHint : "", kPlacedPartsHint})}});
}

}  // namespace

// Handlers without a wrapper take the posted arguments themselves: they need another path
// argument, a dry run, the open board or a reply of their own. The wrapped ones only see a library
// draft.
VerbTable footprint_verbs() {
  return {
      {.name = "build_footprint", .handler = creates<create_footprint>},  // the board's checks call it so
      {.name = "copy_footprint", .handler = edits<copy_within>},
      {.name = "create_footprint", .handler = creates<create_footprint>},
      {.name = "edit_footprint", .handler = handle_edit_footprint},
      {.name = "footprint_from_land_pattern", .handler = footprint_from_land_pattern},
      {.name = "read_footprint", .handler = read_footprint, .only_reads = true},
      {.name = "remove_footprint", .handler = edits<remove_footprint>},
      {.name = "rename_footprint", .handler = edits<rename_footprint>},
      {.name = "xcopy_footprint", .handler = xcopy_footprint},
  };
}
