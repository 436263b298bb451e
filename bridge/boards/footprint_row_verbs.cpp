// test_board: footprints of a library on a board of their own, to be looked at and
// measured in Fusion.

#include <algorithm>

#include "bridge/boards/board_files.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "designs/board_outline.h"
#include "designs/board_xml.h"
#include "designs/footprint_row.h"
#include "lbr/xml.h"
#include "os-win/os_host.h"

using designs::BoardBuildInput;
using lbr::LbrElement;

namespace {

// The list is never empty once this returns. The handler takes footprints.front() for the file's
// name, and write_parts takes the last part of the row made from this list, so both lean on the
// refusal here.
std::vector<std::string> footprint_names(const Json& args) {
  std::vector<std::string> names = names_arg(args, "footprintName", ";");
  if (names.empty()) refuse("bad_args", "footprintName is required: one name or 'A;B;C'");
  return names;
}

// Collects all the missing names before it throws, so one reply tells the caller about each of
// them and lists what the library does have. It runs before a board is read or written.
void check_footprints(const LbrElement& library, const std::vector<std::string>& names) {
  // The lambda spells out its return type because a deduced one would drop the reference and
  // return a copy of the whole packages element.
  const LbrElement& packages =
      or_refuse("library_unreadable", [&]() -> const LbrElement& { return designs::library_packages(library); });
  std::vector<std::string> missing;
  for (const std::string& name : names)
    if (!lbr::lbr_find_named_ci(packages.children, "package", name)) missing.push_back(name);
  if (missing.empty()) return;
  // The refusal is put together by hand because the reply carries two lists besides the code and
  // the text.
  throw Refusal{Json::object({{"success", false},
                              {"errorCode", "footprint_not_found"},
                              {"missing", missing},
                              {"available", lbr::lbr_find_all_named(packages.children, "package")},
                              {"error", "some footprints are not in the library"}})};
}

// Without pcbPath the file is named after the first footprint alone: "A;B" and "A;C" go to the
// same file in the temp folder. With pcbPath, a path that board_path_arg turns into nothing is
// refused and does not fall back to the temp folder.
std::string board_path(const Json& args, const std::string& first_footprint, HandlerContext& context) {
  if (text_arg(args, "pcbPath").empty())
    return path_text(context.host().temp_dir() / "zurn-test-boards" /
                     not_a_device(file_word(first_footprint) + ".brd"));
  const std::string path = board_path_arg(args);
  if (path.empty()) refuse("bad_args", "pcbPath is an EAGLE board (.brd)");
  return path;
}

/// The board to append to; nothing when a new one is to be written.
std::optional<LbrElement> existing_board(const Json& args, const std::string& path) {
  // Without pcbPath the file in the temp folder is not read even if it exists, so each such call
  // starts a new board. Only a pcbPath that the caller names is appended to.
  if (text_arg(args, "pcbPath").empty()) return std::nullopt;
  const FileText file = read_file(path);
  // A pcbPath where no file lies yet is no error: the caller chose where the new board goes.
  if (file.status == ReadStatus::missing) return std::nullopt;
  // Somebody's board lies there: it must not be replaced because it can't be read.
  if (!file) refuse("board_unreadable", fill("{}: {}", {path, file.problem}));
  // A file that can be read but not parsed is refused too, for the same reason as one that can't
  // be read.
  return or_refuse("board_unreadable", [&] { return lbr::lbr_parse(file.text); });
}

// Turns pad=net entries round into net to pads. With 1=GND and 2=GND, the net GND gets two pairs,
// (element, 1) and (element, 2). All pairs name the one element passed in, which write_parts sets
// to the last part of the row.
designs::PadAssigns assigns_arg(const Json& args, const std::string& element) {
  designs::PadAssigns assigns;
  for (const auto& [pad, net] : pad_entries(args, "assigns")) assigns[net].emplace_back(element, pad);
  return assigns;
}

// Each entry's value is a point "x,y" in mm from the part's origin, and the stub keeps it with the
// pad and the element's name.
std::vector<designs::PadStub> stubs_arg(const Json& args, const std::string& element) {
  std::vector<designs::PadStub> stubs;
  for (const auto& [pad, point] : pad_entries(args, "stubs")) {
    std::vector<double> numbers;
    for (const std::string& piece : split(point, ","))
      if (const auto number = parse_number(trim(piece), true)) numbers.push_back(*number);
    // Exactly two numbers make a point, so an entry like 3=1.5 is refused with its pad and text in
    // the message.
    if (numbers.size() != 2)
      refuse("bad_args", fill("stubs: want pad=x,y (mm from the part's origin), got {}={}", {pad, point}));
    stubs.push_back({element, pad, {numbers[0], numbers[1]}});
  }
  return stubs;
}

// Keeps the order of the row, on which add_read_back relies when it takes the last name as the
// last part placed.
std::vector<std::string> names_of(const std::vector<designs::PlacedPart>& parts) {
  std::vector<std::string> names;
  for (const designs::PlacedPart& part : parts) names.push_back(part.name);
  return names;
}

/// Whether the file on disk has all these parts.
bool is_saved(const std::string& path, const std::vector<std::string>& names) {
  // Reads the file again from disk and doesn't trust the text just built. Each name is looked for
  // as it stands in the XML, such as name="U3", with the same escaping that attributes need there.
  // A file that can't be read counts as not saved.
  const FileText file = read_file(path);
  return file && std::ranges::all_of(names, [&](const std::string& name) {
           return contains(file.text, fill(R"(name="{}")", {lbr::lbr_escape_attr(name)}));
         });
}

// What write_parts hands back to the handler: the reply so far, and the names and the count that
// the handler needs to finish it, whether or not Fusion opens the board.
struct WrittenBoard {
  std::vector<std::string> placed;
  std::size_t existing_parts = 0;
  Json reply;
};

/// Nobody else changes the file between reading and writing it.
WrittenBoard write_parts(const Json& args, const std::string& path, const LibraryFile& file, const LbrElement& library,
                         const std::vector<std::string>& footprints, const std::string& layer_setup) {
  // Held until the function returns, so it covers reading, building, writing and the check of the
  // saved file. It is released before Fusion is asked to open the board.
  const FileLock lock(path);
  std::optional<LbrElement> board = existing_board(args, path);
  // Must be noted before board_document_build: that call fills `board` when there was none, so
  // afterwards it has a value in both cases and no longer tells a new board from an old one.
  const bool appended = board.has_value();
  const std::string prefix = arg_str(args, "prefix").value_or("U");
  // On an existing board the row starts after what is there and designators go on from it; a new
  // board uses the default start.
  const designs::RowStart start = appended ? designs::row_after(*board, prefix) : designs::RowStart{};
  designs::FootprintRow row = designs::footprint_row(library, footprints, prefix, start);

  // Defaults in mm when the caller gives no size: the width is where the row ends, and the height
  // leaves 8 mm beyond the tallest part. A tallest part of 10 gives a height of 18.
  const double width = exact_number(args, "wMm", row.end), height = exact_number(args, "hMm", row.tallest + 8);
  // The new outline runs from y = 0 up to the height, so the row moves up by half of it: by 9 for
  // a height of 18. It has to happen before row.parts goes into the input. Parts added to an
  // existing board stay where footprint_row put them.
  if (!appended)
    for (designs::PlacedPart& part : row.parts) part.at.y += height / 2;
  // Nets and stubs from the arguments apply to the last part of the row only, however many
  // footprints are placed.
  const std::string& last = row.parts.back().name;
  BoardBuildInput input{library,
                        library_name_from_path(file.path),
                        row.parts,
                        assigns_arg(args, last),
                        stubs_arg(args, last),
                        layer_setup,
                        {}};
  // Only a new board gets an outline from here: a rectangle with one corner at 0,0. For an
  // existing board the input's outline stays empty.
  if (!appended) {
    const Json rect = Json::object({{"rect", Json::array({0, 0, width, height})}});
    input.outline = or_refuse("bad_args", [&] { return designs::outline_wires(rect); });
  }
  const designs::BoardBuildReport report =
      or_refuse("build_refused", [&] { return designs::board_document_build(board, input); });
  const std::optional<std::string> backup = write_board_file(path, lbr::lbr_to_xml(*board));

  const std::vector<std::string> placed = names_of(row.parts);
  // boardMm is null for an appended board because width and height come from the new row, not from
  // the outline that the board already has.
  Json reply = success({{"mutated", true},
                        {"appended", appended},
                        {"pcb", path},
                        {"backup", backup},
                        {"placed", join(placed, ";")},
                        {"existingParts", start.existing_parts},
                        {"saved", is_saved(path, placed)},
                        {"unknownPins", report.unknown_pins},
                        {"conflicts", report.conflicts},
                        {"outlineGrown", report.outline_grown},
                        {"outsideOutline", report.outside_outline},
                        {"boardMm", appended ? Json() : Json::array({width, height})}});
  // Set only when there is something to tell, since add_what_differs goes by the presence of the
  // key.
  if (!report.packages_differ.empty()) reply.set("packagesDiffer", report.packages_differ);
  return {placed, start.existing_parts, std::move(reply)};
}

/// What the board in Fusion says of the last part placed.
void add_read_back(Json& reply, const OpenedBoard& board, const std::vector<std::string>& placed) {
  const PartOnBoard last = part_on_board(board, placed.back());
  reply.set("documentName", board.document);
  reply.set("count", board.state["components"].items().size());
  reply.set("revision", board.state["revision"]);
  reply.set("padsOnComp", last.pads);
  reply.set("bodiesOnComp", last.has_body ? 1 : 0);
  reply.set("_hint", fill("{} on the board, open in Fusion as {} (a local design; fusion_save_to_cloud keeps it). Run "
                          "it again with this pcbPath to add parts: they land right of these, designators continue. "
                          "fusion_show_3d_board for the bodies.",
                          {join(placed, ", "), board.document}));
  board.tell(reply);
}

// Adds to the text of _hint, so it must run after either branch of the handler has set that; set
// later, the hint would replace this sentence.
void add_what_differs(Json& reply) {
  if (!reply.contains("packagesDiffer")) return;
  reply.set("_hint", reply["_hint"].as_text() +
                         " packagesDiffer: the board had these footprints already, other than the library has them "
                         "now, and keeps them; fusion_swap_footprint takes the library's.");
}

// Arguments, library and footprint names are checked first, so a bad call leaves no file behind.
// write_parts then saves the board under its lock, and only after that is Fusion asked to open it,
// unless open is false.
Json handle_test_board(const Json& args, HandlerContext& context) {
  const LibraryFile file = library_path_check(args);
  const std::vector<std::string> footprints = footprint_names(args);
  const LbrElement library = or_refuse("library_unreadable", [&] { return lbr::lbr_parse(file.text); });
  check_footprints(library, footprints);
  const std::string layer_setup = layer_setup_arg(args);
  const std::string path = board_path(args, footprints.front(), context);
  auto [placed, existing_parts, reply] = write_parts(args, path, file, library, footprints, layer_setup);

  if (args["open"].is_false()) {
    // With nothing opened there is no board state to count from, so the count is the sum: 2 parts
    // placed on a board with 3 make 5.
    reply.set("count", placed.size() + existing_parts);
    reply.set("_hint", "Written, not opened (open:false). fusion_test_board again with this pcbPath appends.");
  } else {
    try {
      add_read_back(reply, open_and_read_back(context, path, reply["backup"]), placed);
    } catch (Refusal& refusal) {
      // By now the board is written, even if Fusion could not open it, so the refusal tells where
      // it lies. The catch is by reference and `throw;` passes on the same object, so the added
      // path goes with it.
      refusal.reply.set("pcb", path);
      throw;
    }
  }
  add_what_differs(reply);
  return reply;
}

}  // namespace

VerbTable footprint_row_verbs() {
  return {{.name = "test_board", .handler = handle_test_board, .dialogs = DialogCheck::report}};
}
