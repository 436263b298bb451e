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
#include "eda-checks/fabrication/part_middles.h"

namespace {

constexpr std::string_view kHint =
    "Positions are each part's origin in the board frame, the way Fusion places it; JLCPCB checks rotations against "
    "its own library on upload. JLCPCB's list has the middle of each part's pads instead, which the machine goes to.";

struct Placement {
  std::string ref, value, footprint;
  double x = 0, y = 0, rotation = 0;
  bool at_bottom = false;
  bool has_surface_pad = false;
  eda::Point middle;  // of its pads
  bool fitted = true, placed = true;
};

enum class Layout { csv, ascii };

struct Side {
  std::string_view name;
  bool at_bottom;
};
constexpr Side kFront{"front", false}, kBack{"back", true};

Layout layout_arg(const Json& args) {
  const std::string format = arg_str(args, "format").value_or("csv");
  if (format == "gerber") refuse("not_supported", "Fusion writes no Gerber position (X3) file: format csv or ascii");
  if (format != "csv" && format != "ascii")
    refuse("bad_args", fill("format is csv, ascii or gerber, not {}", {format}));
  return format == "csv" ? Layout::csv : Layout::ascii;
}

std::vector<Side> sides_arg(const Json& args) {
  const std::string side = word_arg(args, "side", {"front", "top", "back", "bottom", "both"});  // another word: both
  if (side == "front" || side == "top") return {kFront};
  if (side == "back" || side == "bottom") return {kBack};
  return {kFront, kBack};
}

// Rows

/// The parts that have pads, by name.
std::vector<Placement> placements(const Json& board) {
  std::unordered_set<std::string> with_pads, with_surface_pads;
  for (const Json& pad : board["pads"].items()) {
    with_pads.insert(pad["ref"].as_text());
    if (pad["drill"].as_double() == 0) with_surface_pads.insert(pad["ref"].as_text());
  }
  const eda::PartMiddles middles(board);
  std::vector<Placement> rows;
  for (const Json& part : board["components"].items()) {
    const std::string& ref = part["ref"].as_text();
    if (!with_pads.contains(ref)) continue;
    rows.push_back({ref, part[part.contains("fittedValue") ? "fittedValue" : "value"].as_text(),
                    part["pattern"].as_text(), part["x"].as_double(), part["y"].as_double(),
                    part["rotation"].as_double(), part["side"] == Json("bottom"), with_surface_pads.contains(ref),
                    middles.of(part), !part["fitted"].is_false(), !part["placed"].is_false()});
  }
  std::ranges::stable_sort(rows, {}, &Placement::ref);
  return rows;
}

// Files

/// In quotes in any case.
std::string quoted_cell(const std::string& text) {
  const std::string cell = csv_cell(text);
  return cell.starts_with('"') ? cell : '"' + cell + '"';
}

std::string padded(std::string text, std::size_t width, bool right = false) {
  const std::size_t length = char_count(text);
  if (length < width) text.insert(right ? 0 : text.size(), width - length, ' ');
  return text;
}

struct SideFile {
  Side side;
  bool inches;
  std::string_view unit = inches ? "in" : "mm";

  std::string length(double mm) const { return fixed_text(inches ? mm * (1 / 25.4) : mm, 4); }
  std::string_view side_word() const { return side.at_bottom ? "bottom" : "top"; }

  std::string csv(const std::vector<Placement>& rows) const {
    std::string text = fill("Ref,Val,Package,PosX({}),PosY({}),Rot,Side\n", {unit, unit});
    for (const Placement& row : rows)
      if (row.at_bottom == side.at_bottom)
        text +=
            fill("{},{},{},{},{},{},{}\n", {quoted_cell(row.ref), quoted_cell(row.value), quoted_cell(row.footprint),
                                            length(row.x), length(row.y), fixed_text(row.rotation, 2), side_word()});
    return text;
  }

  std::string ascii(const std::vector<Placement>& rows) const {
    std::string text = fill("### Footprint positions, {}, {}\n", {unit, side.name}) +
                       "# Ref     Val              Package                PosX       PosY       Rot  Side\n";
    for (const Placement& row : rows)
      if (row.at_bottom == side.at_bottom)
        text += fill("{} {} {} {} {} {}  {}\n", {padded(row.ref, 9), padded(row.value, 16), padded(row.footprint, 22),
                                                 padded(length(row.x), 10, true), padded(length(row.y), 10, true),
                                                 padded(fixed_text(row.rotation, 2), 6, true), side_word()});
    return text + "## End\n";
  }
};

/// In whole degrees, as callers know this file. An order's list has thousandths:
/// eda-checks/fabrication/order_files.cpp.
std::string jlcpcb_list(const std::vector<Placement>& rows) {
  std::string text = "Designator,Mid X,Mid Y,Layer,Rotation\n";
  for (const Placement& row : rows)
    text += fill("{},{}mm,{}mm,{},{}\n", {csv_cell(row.ref), fixed_text(row.middle.x, 4), fixed_text(row.middle.y, 4),
                                          row.at_bottom ? "Bottom" : "Top", fixed_text(row.rotation, 0)});
  return text;
}

Json export_pos(const Json& args, HandlerContext& context) {
  return write_placements(look_at_design(context, args["expectDocument"]), args, context);
}

}  // namespace

Json write_placements(const DesignLook& look, const Json& args, HandlerContext& context) {
  const Layout layout = layout_arg(args);
  const Json& board = look.board;
  if (!board["success"].is_true()) return board;
  std::vector<Placement> rows = placements(board["board"]);
  Json left_out = Json::array();
  const bool with_unfitted = args["excludeDnp"].is_false();
  if (!with_unfitted) {
    for (const Placement& row : rows)
      if (!row.fitted) left_out.push_back(row.ref);
    std::erase_if(rows, [](const Placement& row) { return !row.fitted; });
  }
  if (args["smdOnly"].is_true()) std::erase_if(rows, [](const Placement& row) { return !row.has_surface_pad; });

  const std::string name = file_word(text_member(board, "documentName", "board"));
  DesignFiles design_files(context, board);
  const std::string stem = design_files.folder(args, "zurn-pos") + "/" + name;
  const bool inches = exact_word(args, "units", {"mm", "in"}) == "in";
  Json files = Json::array(), parts = Json::object();
  const auto write = [&](const std::string& path, const std::string& text) {
    design_files.write(path, text);
    files.push_back(path);
  };
  for (const Side& side : sides_arg(args)) {
    const SideFile file{side, inches};
    const bool csv = layout == Layout::csv;
    write(fill("{}-pos-{}.{}", {stem, side.name, csv ? "csv" : "txt"}), csv ? file.csv(rows) : file.ascii(rows));
    parts.set(side.name, std::ranges::count(rows, side.at_bottom, &Placement::at_bottom));
  }
  if (word_arg(args, "fab", {"jlcpcb"}) == "jlcpcb") {
    if (!with_unfitted) std::erase_if(rows, [](const Placement& row) { return !row.placed; });
    write(stem + "-cpl-jlcpcb.csv", jlcpcb_list(rows));
  }
  Json reply = success({{"mutated", false},
                        {"documentName", board["documentName"]},
                        {"documentId", board["documentId"]},
                        {"files", files},
                        {"parts", parts},
                        {"units", inches ? "in" : "mm"},
                        {"format", layout == Layout::csv ? "csv" : "ascii"},
                        {"dnpLeftOut", left_out},
                        {"_hint", kHint}});
  design_files.tell(reply);
  return reply;
}

Json placed_parts(const DesignLook& look) {
  Json parts = Json::array();
  for (const Json& part : look.board["board"]["components"].items())
    if (!part["placed"].is_false()) parts.push_back(part["ref"]);
  return parts;
}

Json handle_export_pos(const Json& args, HandlerContext& context) { return refuses<export_pos>(args, context); }
