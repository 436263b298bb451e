// pcb_report: footprints and boards as numbers in place of pictures.

#include <cmath>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/drawing.h"
#include "lbr/fusion_form.h"
#include "lbr/pad_outlines.h"

using namespace lbr;

namespace {

// The default for tracks only; board_report lists all parts unless the caller gives a limit.
constexpr std::int64_t kTracksListed = 2000;

/// What an entry of `bodies` stands for. A board doesn't name the 3D packages of its parts, so a part that has one
/// lists this word itself.
Json body_columns() { return Json::array({"package3d"}); }

// Seconds to whole milliseconds, with the rest cut off: 0.2507 s gives 250.
std::int64_t milliseconds_since(double start) { return static_cast<std::int64_t>((now_secs() - start) * 1000); }

// Libraries

using BodiesOfPackages = std::unordered_map<std::string, std::vector<std::string>>;

// Turns the library's order round. There each 3D package names the footprints it belongs to; here
// each footprint's name leads to its 3D packages, of which it may have several. A library without
// a packages3d section gives an empty map.
BodiesOfPackages bodies_of_packages(const LbrElement& library) {
  BodiesOfPackages bodies;
  const LbrElement* packages3d = lbr_find_deep(library, "packages3d");
  if (!packages3d) return bodies;
  for (const LbrElement& package3d : lbr_children(*packages3d, "package3d"))
    for (const LbrElement& instances : lbr_children(package3d, "packageinstances"))
      for (const LbrElement& instance : instances.children)
        if (const std::string* package = lbr_attr(instance.attributes, "name"))
          bodies[*package].push_back(lbr_name(package3d));
  return bodies;
}

/// A pad with a hole counts as a round one, whatever its shape.
void add_copper(LbrBox& box, const LbrElement& pad) {
  const auto number = [&](std::string_view key) { return lbr_attr_f64(pad.attributes, key); };
  double width = number("dx"), height = number("dy");
  // The drill sets a least size: a diameter of 1.0 with a drill of 0.8 counts as 1.2, since 1.5
  // times the drill is more. An smd keeps its dx and dy.
  if (pad.tag == "pad") width = height = std::max(number("diameter"), 1.5 * number("drill"));
  const double turn = lbr_read_turn(pad) * kRadiansPerDegree;
  const double cosine = std::abs(std::cos(turn)), sine = std::abs(std::sin(turn));
  // Half the width and height of the upright box around a turned rectangle. A pad of 2 by 1 turned
  // by 90 degrees has cosine 0 and sine 1, which gives 0.5 and 1. The absolute values above keep
  // both positive for turns beyond 90 degrees.
  box.add_around({number("x"), number("y")}, (width * cosine + height * sine) / 2,
                 (width * sine + height * cosine) / 2);
}

// One pass over the package's children does both jobs: the census counts them by tag, and pads
// also go into the box.
Json footprint_row(const LbrElement& package, const BodiesOfPackages& bodies) {
  std::map<std::string, int> census;
  LbrBox copper;
  int pads = 0;
  for (const LbrElement& child : package.children) {
    // The description is text, not part of the drawing, so it is left out of the census.
    if (child.tag != "description") ++census[child.tag];
    // Everything else has been counted by now; only smd and pad elements have copper to measure
    // here.
    if (child.tag != "smd" && child.tag != "pad") continue;
    add_copper(copper, child);
    ++pads;
  }
  Json counts = Json::object();
  for (const auto& [tag, count] : census) counts.set(tag, count);
  const auto own_bodies = bodies.find(lbr_name(package));
  return Json::object({{"name", lbr_name(package)},
                       {"pads", pads},
                       {"padsBboxMil", lbr_box_in_mil(copper)},
                       {"census", counts},
                       {"bodies", own_bodies == bodies.end() ? Json::array() : Json(own_bodies->second)}});
}

// Reads the library from its file, so nothing has to be open in Fusion. The bodies are gathered
// once for the whole library and then looked up for each footprint.
Json library_report(const std::string& path, const Json& args, double start) {
  const FileText file = read_file(path);
  if (!file) refuse("library_unreadable", fill("cannot read {}: {}", {path, file.problem}));
  const LbrElement root = or_refuse("library_unreadable", [&] { return lbr_parse_to_read(file.text); });
  const BodiesOfPackages bodies = bodies_of_packages(root);
  // The filter finds any part of a name and ignores case: "sot" keeps SOT23-5.
  const std::string wanted = lower(text_arg(args, "name"));
  Json rows = Json::array();
  if (const LbrElement* packages = lbr_find_deep(root, "packages"))
    for (const LbrElement& package : lbr_children(*packages, "package"))
      if (contains(lower(lbr_name(package)), wanted)) rows.push_back(footprint_row(package, bodies));
  return success({{"mutated", false},
                  {"data", Json::object({{"kind", "library"}, {"components", rows}, {"bodyCols", body_columns()}})},
                  {"path", path},
                  {"roundtripMs", milliseconds_since(start)}});
}

// The open board

using PadsOfParts = std::unordered_map<std::string, std::vector<const Json*>>;

// Groups pads by the part they belong to in one pass, so that board_report need not search all
// pads for each part. The map holds pointers into `pads`, which must outlive it and stay
// unchanged; board_report keeps the board in a const local for that.
PadsOfParts pads_of_parts(const Json& pads) {
  PadsOfParts of_parts;
  for (const Json& pad : pads.items()) of_parts[pad["ref"].as_text()].push_back(&pad);
  return of_parts;
}

// The box is drawn around the centres of the pads, not around their copper as in footprint_row, so
// it comes out smaller than the same footprint's box in a library report.
Json part_row(const Json& component, const std::vector<const Json*>& pads) {
  LbrBox pad_centres;
  // A set, so each net is listed once and in sorted order: pads on VCC, GND and GND give GND, VCC.
  std::set<std::string> nets;
  for (const Json* pad : pads) {
    const Json& at = (*pad)["at"];
    // A pad without a position still counts in `pads`; it only stays out of the box.
    if (at[0].is_number() && at[1].is_number()) pad_centres.add({at[0].as_double(), at[1].as_double()});
    // Pads that are on no net add nothing to the list.
    if (const std::string& net = (*pad)["net"].as_text(); !net.empty()) nets.insert(net);
  }
  return Json::object({{"designator", component["ref"].as_text()},
                       {"footprint", component["pattern"]},
                       {"x", component["x"]},
                       {"y", component["y"]},
                       {"rotation", component["rotation"]},
                       {"side", component["side"]},
                       {"pads", pads.size()},
                       {"padsBboxMil", lbr_box_in_mil(pad_centres)},
                       {"nets", std::vector<std::string>(nets.begin(), nets.end())},
                       {"bodies", component["has3d"].is_true() ? body_columns() : Json::array()}});
}

// Keeps apart a list that is empty, which gives 0, and one that the board's answer lacks, which
// gives null.
Json length_or_null(const Json& list) { return list.is_array() ? Json(list.size()) : Json(); }

Json outline_in_mil(const Json& outline) {
  Json points = Json::array();
  for (const Json& point : outline.items())
    points.push_back(Json::array({lbr_in_mil(point[0].as_double()), lbr_in_mil(point[1].as_double())}));
  return points;
}

Json first_items(const Json& list, std::int64_t count) {
  const Json::Array& items = list.items();
  // Never reaches past the end: asking for 2000 of 3 items gives the 3.
  return Json::Array(items.begin(), items.begin() + std::min<std::int64_t>(count, std::ssize(items)));
}

// The add-in reads the whole board in one call; the rows, the census and the shortened lists are
// all made from that answer.
Json board_report(HandlerContext& context, const Json& args, double start) {
  Json whole_board = args;
  whole_board.erase("limit");  // else parts would lose pads, which are a list as well
  const Json board = live_module_call(context, "read_board", whole_board);
  // A failed answer goes back unchanged, with its own error.
  if (!board["success"].is_true()) return board;
  const Json& data = board["data"];
  const Json& copper = data["copper"];
  const PadsOfParts pads = pads_of_parts(copper["pads"]);
  Json rows = Json::array();
  for (const Json& component : data["components"]["components"].items()) {
    const auto own_pads = pads.find(component["ref"].as_text());
    // A part without pads gets an empty list and still has its row.
    rows.push_back(part_row(component, own_pads == pads.end() ? std::vector<const Json*>() : own_pads->second));
  }
  const std::int64_t limit = count_arg(args, "limit", kTracksListed);
  // Without a limit all parts are listed, but at most 2000 tracks. A limit of 50 cuts both lists
  // to 50, while a limit of 0 leaves the parts whole.
  const std::int64_t parts_listed = args.contains("limit") && limit > 0 ? limit : std::ssize(rows.items());
  // Counted on the full lists, not on the shortened ones, so the caller can tell from the census
  // that tracks or parts were cut.
  const Json census = Json::object({{"tracks", length_or_null(copper["tracks"])},
                                    {"arcs", length_or_null(copper["arcs"])},
                                    {"vias", length_or_null(copper["vias"])},
                                    {"pads", copper["pads"].items().size()},
                                    {"polygons", length_or_null(copper["polygons"])},
                                    {"components", rows.size()}});
  return success({{"mutated", false},
                  {"data", Json::object({{"kind", "board"},
                                         {"outlineMil", outline_in_mil(data["outline"]["outline"])},
                                         {"components", first_items(rows, parts_listed)},
                                         {"census", census},
                                         {"tracks", first_items(copper["tracks"], limit)},
                                         {"bodyCols", body_columns()}})},
                  {"documentName", board["documentName"]},
                  {"documentId", board["documentId"]},
                  {"revision", board["revision"]},
                  {"roundtripMs", milliseconds_since(start)}});
}

// Chooses by the path: a .lbr file is reported from disk, anything else means the open board.
Json pcb_report(const Json& args, HandlerContext& context) {
  // Taken first, so the time reported covers reading the file or asking Fusion.
  const double start = now_secs();
  const std::string path = replace_all(arg_str(args, {"path", "libraryPath"}).value_or(""), "\\", "/");
  // want "board" wins over a library path, and the open board is reported.
  const bool is_library = lower(path).ends_with(".lbr") && args["want"] != Json("board");
  if (is_library) return library_report(path, args, start);
  // The open board is reported whatever the path says, so the caller is told that the path had no
  // effect, unless they asked for the board themselves.
  if (!path.empty() && args["want"] != Json("board")) ignore_argument("path", path);
  if (!args["name"].is_null()) ignore_argument("name", args["name"]);  // which filters a library's footprints
  return board_report(context, args, start);
}

}  // namespace

VerbTable pcb_report_verbs() { return {{.name = "pcb_report", .handler = pcb_report, .turn = Turn::reads}}; }
