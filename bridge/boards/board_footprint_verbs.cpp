// Footprints of parts that are on a board already: swapped on a board kept as a file, and
// compared with the libraries that they came from.

#include <algorithm>
#include <string>
#include <vector>

#include "bridge/boards/board_files.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "designs/board_xml.h"
#include "designs/footprint_diff.h"
#include "designs/footprint_swap.h"
#include "lbr/fusion_form.h"
#include "lbr/xml.h"

using lbr::LbrElement;

namespace {

// swap_footprint

constexpr std::string_view kOpenBoardHint =
    "Fusion swaps a footprint on a board kept as EAGLE source. On an open cloud design, a part takes another of its "
    "component's footprints in Fusion's PACKAGE command, or another component with fusion_sch_swap_part.";

// handle_swap_footprint puts one of these texts in its hint: this one when assigns were given or
// no pad got a net, the next when the nets came from the pins and none was lost, the last when
// some were lost.
constexpr std::string_view kNetsOfAssigns = "Pads not in assigns have no net.";
constexpr std::string_view kNetsOfPins =
    "Without assigns, its pads have the nets of the same pins; oldNets has all that there were.";
constexpr std::string_view kNetsLost =
    "Without assigns, its pads have the nets of the same pins. The library doesn't tell where those of lostConnections "
    "belong: pass all nets as assigns.";

// A board in another encoding is refused, while library_path_check converts a library: the library
// is only read, but this text goes back to disk as a whole board.
std::string read_board(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) refuse("board_unreadable", fill("{}: {}", {path, file.problem}));
  if (!is_utf8(file.text)) refuse("board_unreadable", path + ": not UTF-8 text");
  return file.text;
}

struct SwappedFile {
  designs::FootprintSwapReport report;
  std::optional<std::string> backup;  // the old board
};

/// Nobody else changes the file between reading and writing it.
SwappedFile swap_in_file(const std::string& path, const LibraryFile& library, const Json& args) {
  // Held until the return expression has run, so the write is covered as well. It is released
  // before Fusion opens the file.
  const FileLock lock(path);
  const std::string text = read_board(path);
  std::string swapped;
  // Everything that can fail on the content happens in here, before the write. When the swap is
  // refused, the board on disk is still the old one and no backup has been made.
  designs::FootprintSwapReport report = or_refuse("swap_refused", [&] {
    const LbrElement library_root = lbr::lbr_parse(library.text);
    LbrElement board = lbr::lbr_parse(text);
    designs::FootprintSwap swap{.library = library_root,
                                .library_name = library_name_from_path(library.path),
                                .footprint = text_arg(args, "footprintName"),
                                .designator = arg_str(args, "designator"),
                                .assigns = pad_entries(args, "assigns"),
                                .kept_attributes = names_arg(args, "keepParams", ",")};
    auto result = designs::swap_footprint(board, swap);
    // swap_footprint changes `board` itself and returns only a report, so the text has to be made
    // after it.
    swapped = lbr::lbr_to_xml(board);
    return result;
  });
  return {std::move(report), write_board_file(path, swapped)};
}

Json swap_record(const designs::FootprintSwapReport& report) {
  Json record = Json::object({{"designator", report.designator},
                              {"from", report.from},
                              {"to", report.to},
                              {"padsWired", report.pads_wired},
                              {"unknownPads", report.unknown_pads},
                              {"oldNets", report.old_nets},
                              {"has3d", report.has_3d}});
  // These last keys are there only when they have something to tell; a missing one means an empty
  // list.
  if (!report.numbers_dropped.empty()) record.set("numbersDropped", report.numbers_dropped);
  if (!report.conflicts.empty()) record.set("conflicts", report.conflicts);
  if (!report.lost_connections.empty()) record.set("lostConnections", report.lost_connections);
  return record;
}

// Checks the arguments, swaps in the file, then reopens the board to see what Fusion made of it.
// The file is the result that counts: the swap is saved before Fusion is asked for anything, and a
// refusal while opening says so and names the backup.
Json handle_swap_footprint(const Json& args, HandlerContext& context) {
  const LibraryFile library = library_path_check(args);
  const std::string path = board_path_arg(args);
  if (path.empty())
    refuse("bad_args", "pcbPath (an EAGLE .brd, as fusion_test_board writes) is required", kOpenBoardHint);
  const std::string footprint = text_arg(args, "footprintName");
  if (footprint.empty()) refuse("bad_args", "footprintName is required");

  const auto [report, backup] = swap_in_file(path, library, args);
  Json reply = success({{"mutated", true}, {"pcb", path}, {"backup", backup}, {"swap", swap_record(report)}});
  // Only an explicit false stops here; without `open` the board is opened. A caller with several
  // swaps on one file can pass false until the last.
  if (args["open"].is_false()) return reply;
  // Without the written text, the file isn't compared again after the opening.
  const OpenedBoard board = open_and_read_back(context, path, backup);
  const PartOnBoard part = part_on_board(board, report.designator);
  reply.set("documentName", board.document);
  reply.set("data",
            Json::object(
                {{"placed", report.designator}, {"padsOnComp", part.pads}, {"bodiesOnComp", part.has_body ? 1 : 0}}));
  // Nets are taken from the pins only when no assigns came. With no assigns and no pad wired there
  // is nothing to say about pins, so the hint falls back to kNetsOfAssigns.
  const bool of_pins = pad_entries(args, "assigns").empty() && report.pads_wired > 0;
  const std::string_view nets_of_pins = report.lost_connections.empty() ? kNetsOfPins : kNetsLost;
  reply.set("_hint", fill("{} now carries {}, reopened in Fusion as {}. {} fusion_show_3d_board to see it. Where the "
                          "board has a schematic, that keeps the old footprint, and its next edit brings it back: "
                          "fusion_sch_swap_part swaps it there.",
                          {report.designator, report.to, board.document, of_pins ? nets_of_pins : kNetsOfAssigns}));
  // Last, because tell works on an answer that has its `_hint` already.
  board.tell(reply);
  return reply;
}

// update_footprints_from_library

struct OpenedLibrary {
  // With "/" between folders; plan rows name their source by it.
  std::string path;
  LbrElement root;
};

// Parses every library before anything is compared, in the order given, which is also the order of
// preference in plan_row. One bad file refuses the whole call.
std::vector<OpenedLibrary> read_libraries(const Json& args) {
  std::vector<std::string> paths = texts_arg(args, "libraries");
  // A `libraries` array wins over libraryPath even when it is empty, and an empty one is then
  // refused below.
  if (!args["libraries"].is_array())
    if (const auto path = arg_str(args, "libraryPath")) paths = {*path};
  if (paths.empty())
    refuse("bad_args",
           "libraryPath or libraries ([.lbr]) is required: a Fusion design's libraries are cloud items, so name the "
           ".lbr files to compare against",
           "fusion_export_library_part or the .lbr a part came from; fusion_list_installed_libraries lists the hub's "
           "libraries.");
  std::vector<OpenedLibrary> libraries;
  for (const std::string& given : paths) {
    const std::string path = replace_all(given, "\\", "/");
    const FileText file = read_file(path);
    if (!file) refuse("library_unreadable", fill("{}: {}", {path, file.problem}));
    try {
      libraries.push_back({path, lbr::lbr_parse_to_read(file.text)});
      // The result is dropped: the call is made here so that an LbrError from it is reported with
      // the file's path. plan_row makes the same call and has no catch.
      designs::library_packages(libraries.back().root);
    } catch (const lbr::LbrError& error) {
      refuse("library_unreadable", fill("{}: {}", {path, error.what()}));
    }
  }
  return libraries;
}

/// How the part's footprint on the board compares with the same one in the first library that has it.
Json plan_row(const LbrElement& part, const LbrElement& board, const std::vector<OpenedLibrary>& libraries) {
  // The part's own attributes name its package and the library that the board keeps it under. Two
  // comparisons follow from them: `source` is the package in the files given, `copy` the one
  // inside the board.
  const std::string& footprint = lbr::lbr_attr_text(part.attributes, "package");
  const std::string& own_library = lbr::lbr_attr_text(part.attributes, "library");
  const auto row = [&](const std::string& library, const char* status) {
    return Json::object(
        {{"ref", lbr::lbr_name(part)}, {"footprint", footprint}, {"library", library}, {"status", status}});
  };

  // Gives a pointer, so it serves twice: find_if takes null as "not here", and the diff below can
  // dereference it for the library that was found.
  const auto package_in = [&](const OpenedLibrary& one) {
    return lbr::lbr_find_named_ci(designs::library_packages(one.root).children, "package", footprint);
  };
  const auto source = std::ranges::find_if(libraries, package_in);  // the first that has it
  if (source == libraries.end()) {
    // Both kinds of missing package have the status library_not_found, and `why` tells them apart.
    // With no source there is no path to name, so the row names the part's own library.
    Json missing = row(own_library, "library_not_found");
    missing.set("why", "no package of that name in the libraries given");
    return missing;
  }
  // Searched by library first, because two libraries on a board can each have a package of the
  // same name.
  const LbrElement* library = lbr::lbr_find_named_ci(lbr::lbr_contents(board, "libraries"), "library", own_library);
  const LbrElement* copy =
      library ? lbr::lbr_find_named_ci(lbr::lbr_contents(*library, "packages"), "package", footprint) : nullptr;
  // Null when the board lacks the library as well as when the library lacks the package.
  if (!copy) {
    Json missing = row(source->path, "library_not_found");
    missing.set("why", "the board holds no copy of its package");
    return missing;
  }
  // The board's copy goes first and the library's package second; null means that they don't
  // differ.
  const Json diff = designs::footprint_diff(*copy, *package_in(*source));
  if (diff.is_null()) return row(source->path, "up_to_date");
  Json differs = row(source->path, "differs");
  differs.set("diff", diff);
  return differs;
}

// Reads the libraries, gets the open board's source from Fusion and makes one row for each chosen
// part. Nothing is changed on any path through here, with `apply` or without.
Json handle_update_footprints_from_library(const Json& args, HandlerContext& context) {
  // Comes before the call to Fusion, so a wrong path is refused without one.
  const std::vector<OpenedLibrary> libraries = read_libraries(args);
  const Json answer =
      live_module_call(context, "board_source", Json::object({{"expectDocument", args["expectDocument"]}}));
  // An answer with candidates goes to the caller as it is. It must be caught before the check for
  // `source`, which could turn it into a plain board_unreadable.
  if (answer.contains("candidates")) return answer;
  if (!answer["source"].is_text())
    throw Refusal{Json::object({{"success", false}, {"errorCode", "board_unreadable"}, {"error", answer["error"]}})};
  const LbrElement root =
      or_refuse("board_unreadable", [&] { return lbr::lbr_parse_to_read(answer["source"].as_text()); });
  const LbrElement* board = lbr::lbr_find_deep(root, "board");
  if (!board) refuse("board_unreadable", "no <board>");

  std::vector<std::string> refs = texts_arg(args, "refs");
  for (std::string& ref : refs) ref = upper(ref);
  Json rows = Json::array();
  for (const LbrElement& part : lbr::lbr_contents(*board, "elements")) {
    // Without a `refs` array every part is compared; an empty array chooses none. Both sides are
    // in upper case, so "r1" finds "R1", and a ref that no part has simply gives no row.
    const bool chosen = !args["refs"].is_array() || std::ranges::count(refs, upper(lbr::lbr_name(part))) > 0;
    if (part.tag == "element" && chosen) rows.push_back(plan_row(part, *board, libraries));
  }

  const bool apply = args["apply"].is_true();
  // Even when apply is refused, the reply carries the whole plan, as the members below are set on
  // either answer.
  Json reply = apply ? failure("not_supported",
                               "apply is not supported in Fusion: its UPDATE asks about each part in a dialog, which "
                               "the bridge never raises. The plan is below.",
                               "Update the parts in Fusion (Library Manager > update, or right-click the part > "
                               "Update), or swap one footprint on a board kept as EAGLE source with "
                               "fusion_swap_footprint.")
                     : success();
  reply.set("plan", true);
  reply.set("mutated", false);
  reply.set("revision", answer["revision"]);
  reply.set("differs",
            std::ranges::count_if(rows.items(), [](const Json& row) { return row["status"] == Json("differs"); }));
  reply.set("footprints", rows);
  // With apply, the failure above has already said what to do instead.
  if (!apply)
    reply.set("_hint",
              "A plan: each placed footprint against the same-named package in the libraries given, pad by pad. Fusion "
              "updates parts from their library itself (it asks about each one), so apply is refused.");
  return reply;
}

}  // namespace

VerbTable board_footprint_verbs() {
  // swap_footprint writes a file and opens a document, so it isn't marked as reading. The other
  // verb is, since it refuses `apply` and changes nothing.
  return {{.name = "swap_footprint", .handler = handle_swap_footprint, .dialogs = DialogCheck::report},
          {.name = "update_footprints_from_library",
           .handler = handle_update_footprints_from_library,
           .turn = Turn::reads}};
}
