// build_board: a new board from a parts list and a netlist, read back pin by pin.

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "bridge/boards/board_files.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "designs/board_builder.h"
#include "designs/board_outline.h"
#include "designs/board_xml.h"
#include "lbr/xml.h"

using designs::PlacedPart;
using lbr::LbrElement;

namespace {

// Builds a board file from parts, nets and an outline, writes it and, unless open is false, opens
// it in Fusion and compares what is there with what was asked. handle_build_board checks the
// arguments, parses the library and builds the document in memory first, so a refusal in any of
// these steps comes before the board file is written. The parsed library has to outlive all steps
// that use its packages. The comparison ignores the case of part names, as the check for
// duplicates does.
constexpr double kOutlineMargin = 2;

// Only the part's name is put in upper case: r1 and pad a1 give "R1.a1", so pads a1 and A1 stay
// two different pins. Both sides of compare_pins must use this key.
std::string pin_key(std::string_view ref, std::string_view pad) { return fill("{}.{}", {upper(ref), pad}); }

// `footprint` is the library's own spelling, not the caller's. The value shown on the board is the
// comment, else the value, else the footprint's name as the caller wrote it.
PlacedPart part_arg(const Json& part, const std::string& footprint) {
  return {.name = text_arg(part, "ref"),
          .footprint = footprint,
          .value = text_arg(part, "comment", text_arg(part, "value", text_arg(part, "footprint"))),
          .at = {exact_number(part, "x", 0), exact_number(part, "y", 0)},
          .rotation = exact_number(part, "rotation", 0)};
}

/// All parts stand on the top: one that was meant for the other side would be another board.
void refuse_bottom(const Json& part) {
  if (flag_arg(part, "mirror")) throw BadArgument("mirror", "can't be had: all parts stand on the top");
  for (const char* key : {"side", "layer"}) {
    // Lower case first, so "Bottom" and "B.Cu" are caught as well; the latter becomes "b.cu" and
    // matches by its start "b.". 16 is the number of EAGLE's bottom copper layer.
    const std::string side = lower(text_arg(part, key));
    if (side == "b" || side == "back" || side == "16" || side.starts_with("bottom") || side.starts_with("b."))
      throw BadArgument(key, fill("can't be {}: all parts stand on the top", {side}));
  }
}

[[noreturn]] void refuse_footprints(const Json& missing, const LbrElement& packages) {
  throw Refusal{Json::object({{"success", false},
                              {"errorCode", "footprint_not_found"},
                              {"missing", missing},
                              {"available", lbr::lbr_find_all_named(packages.children, "package")},
                              {"error", "a footprint is not in the library: nothing was built"}})};
}

// Footprints that the library lacks are gathered over all rows and refused together, with the
// names it does have, so the caller can mend them in one go. Other mistakes in a row end the call
// at the first one.
std::vector<PlacedPart> parts_arg(const Json& args, const LbrElement& packages) {
  std::vector<PlacedPart> parts;
  Json missing = Json::array();
  int number = 0;
  for_each_row(args, "parts", [&](const Json& row) {
    const Json part = part_in_own_words(row);
    check_members(part, {"ref", "footprint", "x", "y", "rotation", "comment", "value", "side", "layer", "mirror"});
    refuse_bottom(part);
    const std::string ref = text_arg(part, "ref"), footprint = text_arg(part, "footprint");
    if (ref.empty() || footprint.empty())
      refuse("bad_args", fill("parts[{}]: ref and footprint are required", {std::to_string(number)}));
    // Counted up only after the check above, so the message counts from zero: a first row without
    // a ref is parts[0].
    ++number;
    // The search ignores case, but the part keeps the name that stands in the library. outline_arg
    // relies on this when it looks the package up again by that name.
    if (const LbrElement* package = lbr::lbr_find_named_ci(packages.children, "package", footprint))
      parts.push_back(part_arg(part, lbr::lbr_name(*package)));
    else
      missing.push_back(Json::object({{"ref", ref}, {"footprint", footprint}}));
  });
  if (!missing.empty()) refuse_footprints(missing, packages);

  // Names are compared in upper case, so r1 and R1 clash. The read back matches parts the same way
  // and could not tell such a pair apart.
  std::unordered_set<std::string> names;
  for (const PlacedPart& part : parts)
    if (!names.insert(upper(part.name)).second) refuse("bad_args", part.name + " is in parts twice");
  return parts;
}

designs::PadAssigns nets_arg(const Json& args) {
  designs::PadAssigns assigns;
  const Json& nets = exact_object(args, "nets");
  for (const auto& [net, pins] : nets.members())
    for (const std::string& pin : names_arg(nets, net, ",")) {
      // Split at the first point, so a pad's name may hold points itself: "U1.A.2" is pad "A.2" of
      // U1. A pin with no point at all is refused.
      const std::size_t point = pin.find('.');
      if (point == std::string::npos) refuse("bad_args", fill("nets.{}: pins are REF.PAD, got {}", {net, pin}));
      assigns[net].emplace_back(pin.substr(0, point), pin.substr(point + 1));
    }
  return assigns;
}

/// The caller's outline, else a rectangle around the parts.
Json outline_arg(const Json& args, const std::vector<PlacedPart>& parts, const LbrElement& packages) {
  // An outline from the caller, be it an array or an object, is passed on unchanged; outline_wires
  // judges it later, and what it rejects becomes a bad_args refusal.
  if (args["outline"].is_array()) return args["outline"];
  if (const Json& outline = exact_object(args, "outline"); outline.is_object()) return outline;
  lbr::LbrBox all;
  for (const PlacedPart& part : parts) {
    // Dereferenced without a test because parts_arg let only parts through whose package is in the
    // library, under exactly this name.
    const LbrElement& package = *lbr::lbr_find_named(packages.children, "package", part.footprint);
    const lbr::LbrBox box = designs::rotated_package_extents(package, part.rotation);
    // The extents are relative to the package's origin and already turned, so only the part's
    // place is added. A package from -1 to 1 both ways, placed at (10, 5), adds the corners (9, 4)
    // and (11, 6).
    for (const lbr::LbrPoint corner : {box.low(), box.high()}) all.add({part.at.x + corner.x, part.at.y + corner.y});
  }
  all.widen(kOutlineMargin);
  const lbr::LbrPoint low = all.low(), high = all.high();
  // The rectangle is x, y, width and height, not two corners: low (7, 2) and high (13, 8) give [7,
  // 2, 6, 6].
  return Json::object({{"rect", Json::array({low.x, low.y, high.x - low.x, high.y - low.y})}});
}

// What Fusion has in the end

Json missing_parts(const Json& board, const std::vector<PlacedPart>& parts) {
  // The part's name in the answer goes by the caller's spelling; upper case serves the comparison
  // only.
  std::unordered_set<std::string> refs;
  for (const Json& component : board["components"].items()) refs.insert(upper(component["ref"].as_text()));
  Json missing = Json::array();
  for (const PlacedPart& part : parts)
    if (!refs.contains(upper(part.name))) missing.push_back(part.name);
  return missing;
}

/// Adds `padsWired` and `wrongPins`.
void compare_pins(const Json& board, const designs::PadAssigns& assigns, Json& reply) {
  // One pass over the board's pads makes the table, so each pin asked for is a single lookup. Pads
  // that the netlist does not mention are never reported.
  std::unordered_map<std::string, std::string> net_of_pin;
  for (const Json& pad : board["pads"].items())
    net_of_pin[pin_key(pad["ref"].as_text(), pad["name"].as_text())] = pad["net"].as_text();
  int wired = 0;
  Json wrong = Json::array();
  for (const auto& [net, pins] : assigns)
    for (const auto& [ref, pad] : pins) {
      const std::string pin = pin_key(ref, pad);
      const auto found = net_of_pin.find(pin);
      // Net names must match exactly, case included. In wrongPins, `got` is null when the board
      // has no such pin, and otherwise the net that the pin is on instead.
      if (found != net_of_pin.end() && found->second == net)
        ++wired;
      else
        wrong.push_back(Json::object(
            {{"pin", pin}, {"want", net}, {"got", found == net_of_pin.end() ? Json() : Json(found->second)}}));
    }
  reply.set("padsWired", wired);
  reply.set("wrongPins", wrong);
}

void add_read_back(const OpenedBoard& opened, const std::vector<PlacedPart>& parts, const designs::PadAssigns& assigns,
                   Json& reply) {
  const Json& board = opened.state;
  const Json missing = missing_parts(board, parts);
  reply.set("documentName", opened.document);
  reply.set("revision", board["revision"]);
  reply.set("counts", board["counts"]);
  // `missing` holds only names out of `parts`, so the difference can't fall below zero.
  reply.set("placed", parts.size() - missing.size());
  reply.set("missingParts", missing);
  compare_pins(board, assigns, reply);
  reply.set("unconnected", board["unconnected"]);
  // Open connections don't count against the board: a fresh one has nothing routed yet, so their
  // number is only reported. Parts or nets beyond those asked for are not looked for either.
  const bool as_asked = missing.empty() && reply["wrongPins"].empty();
  reply.set("_hint",
            as_asked
                ? fill("Built and read back pin by pin: every pad on its net. {} connections to route "
                       "(fusion_plan_route / fusion_route_net, or fusion_autoroute). The board is a local design: "
                       "fusion_save_to_cloud keeps it.",
                       {json_text(board["unconnected"])})
                : "Read back differs: wrongPins lists each pad with the net asked for and the one the board has; a "
                  "footprint's pad names must match the netlist's pin numbers (R1.1 = pad 1 of R1).");
  opened.tell(reply);
}

Json handle_build_board(const Json& args, HandlerContext& context) {
  const LibraryFile file = library_path_check(args);
  const std::string path = board_path_arg(args);
  if (path.empty()) refuse("bad_args", "pcbPath (the .brd to write) is required");
  if (list_arg(args, "parts").empty())
    refuse("bad_args", "parts [{ref, footprint, x, y, rotation, comment?}] is required");
  const std::string layer_setup = layer_setup_arg(args);
  const LbrElement library = or_refuse("library_unreadable", [&] { return lbr::lbr_parse(file.text); });
  // The written-out return type keeps this a reference into `library`. With a deduced one the
  // lambda would return a copy of the whole element.
  const LbrElement& packages =
      or_refuse("library_unreadable", [&]() -> const LbrElement& { return designs::library_packages(library); });
  const std::vector<PlacedPart> parts = parts_arg(args, packages);
  const designs::PadAssigns assigns = nets_arg(args);
  const Json outline = outline_arg(args, parts, packages);

  const designs::BoardBuildInput input{
      .library = library,
      .library_name = library_name_from_path(file.path),
      .parts = parts,
      .assigns = assigns,
      .stubs = {},
      .layer_setup = layer_setup,
      .outline = or_refuse("bad_args", [&] { return designs::outline_wires(outline); })};
  // Empty until board_document_build fills it. A failed build leaves through or_refuse, so the
  // dereference below is reached only after one that went through.
  std::optional<LbrElement> board;
  const designs::BoardBuildReport report =
      or_refuse("build_refused", [&] { return designs::board_document_build(board, input); });
  const std::string text = lbr::lbr_to_xml(*board);
  // The first step that touches the board's file. The backup's path goes into the reply and on to
  // open_and_read_back.
  const std::optional<std::string> backup = write_board_file(path, text);

  Json reply = success({{"mutated", true},
                        {"pcbPath", path},
                        {"backup", backup},
                        {"outline", outline},
                        {"unknownPins", report.unknown_pins},
                        {"conflicts", report.conflicts}});
  if (!report.outside_outline.empty()) reply.set("outsideOutline", report.outside_outline);
  // Only an explicit false skips the opening; a call without `open` gets the read back.
  if (args["open"].is_false())
    reply.set("_hint", "Written, not opened (open:false): no read back.");
  else
    add_read_back(open_and_read_back(context, path, backup, text), parts, assigns, reply);
  // Must come after both branches above, because it extends the hint that one of them has set.
  if (!report.outside_outline.empty())
    reply.set("_hint", fill("{} Beyond the board's outline: {}.",
                            {reply["_hint"].as_text(), join(text_items(report.outside_outline), ", ")}));
  return reply;
}

}  // namespace

VerbTable build_board_verbs() {
  return {{.name = "build_board", .handler = handle_build_board, .dialogs = DialogCheck::report}};
}
