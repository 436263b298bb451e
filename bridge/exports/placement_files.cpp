/*
 * Turns an already read board model into position files on disk and a reply that lists them.
 * write_placements settles format and units, gathers the parts that have pads, drops the unfitted
 * ones unless told otherwise, and writes one list per asked side. For fab jlcpcb it then narrows
 * the same list once more and writes that service's file from it, so the order of these steps
 * matters. The lists hold pointers into the model, which must outlive them. placed_parts stands
 * apart: it reads the model and writes nothing.
 */
#include "bridge/exports/placement_files.h"

#include <algorithm>
#include <string>
#include <unordered_set>
#include <vector>

#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "eda-checks/base/records.h"

namespace {

constexpr std::string_view kHint =
    "Positions are each part's origin in the board frame, the way Fusion places it; JLCPCB checks rotations against "
    "its own library on upload. JLCPCB's list has the middle of each part's pads instead, which the machine goes to.";

// The name goes into file names and into the reply's part counts; at_bottom is what a part's own
// side is compared with.
struct Side {
  std::string_view name;
  bool at_bottom;
};
constexpr Side kFront{"front", false}, kBack{"back", true};

/// "csv" or "ascii".
std::string format_arg(const Json& args) {
  const std::string format = arg_str(args, "format").value_or("csv");
  // A known format that can't be had gets a refusal of its own; any other unknown word is a bad
  // argument.
  if (format == "gerber") refuse("not_supported", "Fusion writes no Gerber position (X3) file: format csv or ascii");
  if (format != "csv" && format != "ascii")
    refuse("bad_args", fill("format is csv, ascii or gerber, not {}", {format}));
  return format;
}

std::vector<Side> sides_arg(const Json& args) {
  const std::string side = word_arg(args, "side", {"front", "top", "back", "bottom", "both"});  // another word: both
  if (side == "front" || side == "top") return {kFront};
  if (side == "back" || side == "bottom") return {kBack};
  return {kFront, kBack};
}

// Rows

using Parts = std::vector<const Json*>;  // of the board model

bool is_at_bottom(const Json* part) { return (*part)["side"] == Json("bottom"); }
// Only an explicit false counts, so a part whose record says nothing about fitting is taken as
// fitted. is_unplaced reads its member the same way.
bool is_unfitted(const Json* part) { return (*part)["fitted"].is_false(); }
bool is_unplaced(const Json* part) { return (*part)["placed"].is_false(); }

/// Those with pads, by name.
Parts parts_with_pads(const Json& board, bool on_surface_alone) {
  // Pads name their part by ref, so the refs are gathered first and the components filtered by
  // them; a part without pads drops out. With on_surface_alone a pad counts only when its drill is
  // 0, so one such pad is enough to let in a part that has drilled pads as well.
  std::unordered_set<std::string> with_pads;
  for (const Json& pad : board["pads"].items())
    if (!on_surface_alone || pad["drill"].as_double() == 0) with_pads.insert(pad["ref"].as_text());
  Parts parts;
  for (const Json& part : board["components"].items())
    if (with_pads.contains(part["ref"].as_text())) parts.push_back(&part);
  // Names compare as text, so R10 comes before R2. Parts of the same name keep the model's order.
  std::ranges::stable_sort(parts, {}, [](const Json* part) { return (*part)["ref"].as_text(); });
  return parts;
}

// Files

/// In quotes in any case.
std::string quoted_cell(const std::string& text) {
  // A cell that csv_cell has quoted already stays as it is, since a second pair of quotes would
  // become part of the text.
  const std::string cell = csv_cell(text);
  return cell.starts_with('"') ? cell : '"' + cell + '"';
}

// Pads to a column by char_count, not by bytes. "R1" at width 9 gets seven spaces behind it;
// "12.5000" at width 10 with `right` gets three in front. Longer text is not cut and pushes the
// rest of its row along.
std::string padded(std::string text, std::size_t width, bool right = false) {
  const std::size_t length = char_count(text);
  if (length < width) text.insert(right ? 0 : text.size(), width - length, ' ');
  return text;
}

std::string side_list(const Parts& parts, const Side& side, bool csv, bool inches) {
  const std::string unit = inches ? "in" : "mm";
  // The model's lengths are in millimetres: 25.4 is written as 25.4000, or as 1.0000 in inches.
  const auto length = [&](const Json& mm) { return fixed_text(mm.as_double() * (inches ? 1 / 25.4 : 1), 4); };
  std::string text = csv ? fill("Ref,Val,Package,PosX({}),PosY({}),Rot,Side\n", {unit, unit})
                         : fill("### Footprint positions, {}, {}\n", {unit, side.name}) +
                               "# Ref     Val              Package                PosX       PosY       Rot  Side\n";
  for (const Json* part : parts) {
    // A side without parts still gets its heading, so its file is written all the same.
    if (is_at_bottom(part) != side.at_bottom) continue;
    const Json& row = *part;
    const std::string &ref = row["ref"].as_text(), &footprint = row["pattern"].as_text();
    // Presence decides, not content: a fittedValue that is there wins over value even when it is
    // empty.
    const std::string& value = row[row.contains("fittedValue") ? "fittedValue" : "value"].as_text();
    // Parts at the bottom are not mirrored; x, y and rotation go out as the model has them.
    const std::string x = length(row["x"]), y = length(row["y"]), turn = fixed_text(row["rotation"].as_double(), 2);
    const std::string_view side_word = side.at_bottom ? "bottom" : "top";
    text += csv ? fill("{},{},{},{},{},{},{}\n",
                       {quoted_cell(ref), quoted_cell(value), quoted_cell(footprint), x, y, turn, side_word})
                : fill("{} {} {} {} {} {}  {}\n",
                       {padded(ref, 9), padded(value, 16), padded(footprint, 22), padded(x, 10, true),
                        padded(y, 10, true), padded(turn, 6, true), side_word});
  }
  return csv ? text : text + "## End\n";
}

/// In whole degrees, as callers know this file. An order's list has thousandths:
/// eda-checks/fabrication/order_files.cpp.
std::string jlcpcb_list(const Parts& parts) {
  // Both sides share this one list, told apart by Layer. Positions come from record_middle instead
  // of the part's origin, and stay in millimetres even when the side files are in inches.
  std::string text = "Designator,Mid X,Mid Y,Layer,Rotation\n";
  for (const Json* part : parts) {
    const eda::Point middle = eda::record_middle(*part);
    text += fill("{},{}mm,{}mm,{},{}\n",
                 {csv_cell((*part)["ref"].as_text()), fixed_text(middle.x, 4), fixed_text(middle.y, 4),
                  is_at_bottom(part) ? "Bottom" : "Top", fixed_text((*part)["rotation"].as_double(), 0)});
  }
  return text;
}

}  // namespace

Json write_placements(const DesignLook& look, const Json& args, HandlerContext& context) {
  const std::string format = format_arg(args);
  const bool csv = format == "csv";
  const Json& board = look.board;
  // A failed board answer goes back unchanged, before a folder is chosen or a file written.
  if (!board["success"].is_true()) return board;
  Json left_out = Json::array();
  const bool with_unfitted = args["excludeDnp"].is_false();
  // Gathered from all parts with pads, also under smdOnly, so dnpLeftOut can name a drilled part
  // that the list would not have had anyway.
  if (!with_unfitted)
    for (const Json* part : parts_with_pads(board["board"], false))
      if (is_unfitted(part)) left_out.push_back((*part)["ref"]);
  Parts listed = parts_with_pads(board["board"], args["smdOnly"].is_true());
  if (!with_unfitted) std::erase_if(listed, is_unfitted);

  const std::string name = file_word(text_member(board, "documentName", "board"));
  DesignFiles design_files(context, board);
  const std::string stem = design_files.folder(args, "zurn-pos") + "/" + name;
  const bool inches = exact_word(args, "units", {"mm", "in"}) == "in";
  Json files = Json::array(), parts = Json::object();
  const auto write = [&](const std::string& path, const std::string& text) {
    design_files.write(path, text);
    files.push_back(path);
  };
  // With name "amp", both sides and csv this gives amp-pos-front.csv and amp-pos-back.csv.
  for (const Side& side : sides_arg(args)) {
    write(fill("{}-pos-{}.{}", {stem, side.name, csv ? "csv" : "txt"}), side_list(listed, side, csv, inches));
    // is_at_bottom is the projection here: the parts whose answer equals the side's flag are
    // counted, the same test by which side_list picks its rows.
    parts.set(side.name, std::ranges::count(listed, side.at_bottom, is_at_bottom));
  }
  if (word_arg(args, "fab", {"jlcpcb"}) == "jlcpcb") {
    // Must come after the side files, which keep the unplaced parts. With excludeDnp false neither
    // unfitted nor unplaced parts are taken out of this list.
    if (!with_unfitted) std::erase_if(listed, is_unplaced);
    write(stem + "-cpl-jlcpcb.csv", jlcpcb_list(listed));
  }
  Json reply = success({{"mutated", false},
                        {"documentName", board["documentName"]},
                        {"documentId", board["documentId"]},
                        {"files", files},
                        {"parts", parts},
                        {"units", inches ? "in" : "mm"},
                        {"format", format},
                        {"dnpLeftOut", left_out},
                        {"_hint", kHint}});
  design_files.tell(reply);
  return reply;
}

// Goes over the components themselves, with or without pads, and does not ask whether they are
// fitted. Only an explicit `placed` false leaves one out.
Json placed_parts(const DesignLook& look) {
  Json parts = Json::array();
  for (const Json& part : look.board["board"]["components"].items())
    if (!part["placed"].is_false()) parts.push_back(part["ref"]);
  return parts;
}
