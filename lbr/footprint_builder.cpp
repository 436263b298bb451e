/*
 * Turns a description of pads into a package element and adds it to the library tree. One way in
 * takes a layout in millimetres that brings its own lines, arcs and discs. The other takes
 * requests whose pads are text in mil, rows of a land pattern or pad objects, and draws a box
 * around them. Text and layout rows become Pad records first, while pad objects go straight to
 * new_pad. Both ways end in add_package, so a footprint is appended only after its pads have been
 * read and its name found to be free.
 */
#include "lbr/footprint_builder.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <vector>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/drawing.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/json_pad.h"
#include "lbr/pad_outlines.h"
#include "lbr/pin_pads.h"
#include "lbr/request.h"

namespace lbr {

namespace {

// The thinnest stroke that take_pen hands out, in millimetres. A line without a width reads as 0
// and is drawn 0.01 wide.
constexpr double kMinLineWidth = 0.01;
constexpr LbrNameTexts kNameTexts = {0.3, 1.3, 1, "25", "27"};

/// A pad as callers describe it, in millimetres.
struct Pad {
  std::string name;
  LbrPoint at;
  double width;
  double height;
  double drill;      // above 0: goes through the board
  bool round;        // decides for pads with a drill
  double roundness;  // decides for the others, in percent
  bool bottom = false;
};

// Writes a through-hole pad when there is a drill, and an SMD pad otherwise. A through-hole pad
// has one diameter in place of a width and a height, so lbr_through_land chooses diameter, shape
// and turn for it; its roundness and bottom flag play no part.
LbrElement lbr_pad_xml(const Pad& pad, std::string_view bottom_layer) {
  lbr_check_pad_name(pad.name);
  // The condition is negated as a whole so that NaN, for which each comparison is false, is
  // refused as well. A layout pad without w or h arrives here with 0 and is refused too.
  if (!(pad.width > 0 && pad.height > 0 && pad.drill >= 0))
    throw LbrError::refused(fill("pad {}: its width and height must be above 0, its hole 0 or more", {pad.name}));
  LbrElement element = lbr_element_with_attrs(
      pad.drill > 0 ? "pad" : "smd", {{"name", pad.name}, {"x", lbr_fmt_num(pad.at.x)}, {"y", lbr_fmt_num(pad.at.y)}});
  if (pad.drill > 0) {
    const LbrThroughLand land = lbr_through_land(pad.width, pad.height, pad.round ? "round" : "square");
    lbr_element_set(element, "drill", lbr_fmt_num(pad.drill));
    lbr_element_set(element, "diameter", lbr_fmt_num(land.diameter));
    // EAGLE takes a pad without a shape as round, so only the other shapes are written.
    if (land.shape != "round") lbr_element_set(element, "shape", land.shape);
    // A long EAGLE pad lies along x, so one that has to stand upright is turned by 90 degrees.
    if (land.upright) lbr_element_set(element, "rot", "R90");
    return element;
  }
  lbr_element_set(element, "dx", lbr_fmt_num(pad.width));
  lbr_element_set(element, "dy", lbr_fmt_num(pad.height));
  lbr_element_set(element, "layer", pad.bottom ? bottom_layer : "1");
  if (pad.roundness > 0) lbr_element_set(element, "roundness", lbr_fmt_num(pad.roundness));
  return element;
}

/// Notes a pad with a hole that EAGLE can't draw in the size that was asked for.
void note_size(const LbrElement& pad, double width, double height, Json& resized) {
  // An SMD pad has a width and a height of its own, so there is no difference to tell.
  if (pad.tag != "pad") return;
  const Json drawn = lbr_through_land(width, height, "round").other_than(width, height);
  if (!drawn.is_null())
    resized.push_back(
        Json::object({{"number", lbr_name(pad)}, {"askedMm", Json::array({width, height})}, {"drawnMm", drawn}}));
}

LbrElement make_package(std::string_view name, const Json& description) {
  LbrElement package = lbr_element_with_attrs("package", {{"name", std::string(name)}});
  if (description.is_text()) package.children.emplace_back(lbr_element_new("description")).text = description.as_text();
  return package;
}

/// Throws LbrError when the library has a footprint of that name in any ASCII case. `made` tells of pads that touch.
void add_package(LbrElement& root, LbrElement package, Json& made) {
  // Looks at the pads while the package is still whole: the last line moves it into the tree.
  if (const std::vector<std::string> warnings = lbr_touching_warnings(package); !warnings.empty())
    made.set("warnings", warnings);
  LbrElements& packages = lbr_container_elem(lbr_library_elem(root), "packages").children;
  // Refers into `package`, so it must not be used once the package has been moved.
  const std::string& name = lbr_name(package);
  if (lbr_find_named_ci(packages, "package", name))
    throw LbrError::refused(fill(
        "footprint {} already exists (rename_footprint, remove_footprint, or another name); edit_footprint corrects it",
        {name}));
  packages.push_back(std::move(package));
}

// A land-pattern layout

double number(const Json& record, std::string_view key) { return exact_number(record, key, 0); }
LbrPoint point(const Json& record, std::string_view x, std::string_view y) {
  return {number(record, x), number(record, y)};
}

/// Gives pads that share a number the names 1, 1@2, 1@3.
class PadNames {
 public:
  explicit PadNames(bool may_repeat) : may_repeat_(may_repeat) {}

  // The first pad keeps the plain number, and later ones add their position among the pads of that
  // number: for the third pad 1 two names are already noted, so it becomes 1@3. When repeats
  // aren't allowed, the second pad asks for the plain number again and is refused at the insertion
  // below.
  std::string next(const std::string& number) {
    std::vector<std::string>& names = names_by_number_[number];
    const std::string name =
        names.empty() || !may_repeat_ ? number : fill("{}@{}", {number, std::to_string(names.size() + 1)});
    // The layout itself may call a pad 1@2 beside repeated pads with the number 1.
    if (!taken_.insert(name).second) throw LbrError::refused(fill("two pads are numbered {}", {name}));
    names.push_back(name);
    return name;
  }

  /// The numbers given to more than one pad, with the names of those pads.
  Json aliases() const {
    // Pads 1, 1 and 2 give {"1": ["1", "1@2"]}; the 2 has only its own name and is left out.
    Json aliases = Json::object();
    for (const auto& [number, names] : names_by_number_)
      if (names.size() > 1) aliases.set(number, names);
    return aliases;
  }

 private:
  bool may_repeat_;
  std::map<std::string, std::vector<std::string>> names_by_number_;
  std::set<std::string> taken_;
};

// In percent. Round and oval win over a corner ratio, and a ratio above 0 wins over the other
// shapes, even over a rectangle: 0.2 gives 20. Without a ratio a roundrect gets 25, and what is
// left has sharp corners.
double roundness(std::string_view shape, double corner_ratio) {
  if (shape == "round" || shape == "oval") return 100;
  if (corner_ratio > 0) return std::round(100 * corner_ratio);
  return shape == "roundrect" ? 25 : 0;
}

// The order of the rows matters: it decides which of the pads that share a number keeps the plain
// one.
std::vector<Pad> read_layout_pads(const Json& layout, PadNames& names) {
  std::vector<Pad> pads;
  for_each_row(layout, "pads", [&](const Json& pad) {
    const std::optional<std::string> pad_number = lbr_pad_number(pad["name"]);
    if (!pad_number) throw LbrError::refused("a pad has no name");
    const std::string shape = text_arg(pad, "shape", "roundrect");
    // The values must stay in the order of Pad's fields. A row without a hole gives a drill of 0,
    // which makes the pad SMD.
    pads.push_back({names.next(*pad_number), point(pad, "x", "y"), number(pad, "w"), number(pad, "h"),
                    number(pad, "hole"), shape == "round" || shape == "oval",
                    roundness(shape, number(pad, "cornerRatio")), pad["bottom"].is_true()});
  });
  if (pads.empty()) throw LbrError::refused("the layout has no pads");
  return pads;
}

/// Lines and arcs drawn on each layer.
using LineCounts = std::map<std::string_view, int>;

// Counts under the layer number and not under the layout's word, so "silk" and "overlay" add up.
// The map holds views, which last because the numbers come from a static table and not from the
// layout's text.
LbrPen take_pen(const Json& line, LineCounts& counts) {
  const std::string_view layer = layout_layer_number(line["layer"].as_text());
  ++counts[layer];
  return {std::max(number(line, "width"), kMinLineWidth), layer};
}

LineCounts draw(const Json& layout, LbrElement& package) {
  LineCounts counts;
  for (const Json& line : layout["lines"].items()) {
    const LbrPen pen = take_pen(line, counts);
    package.children.push_back(lbr_wire(point(line, "x1", "y1"), point(line, "x2", "y2"), pen));
  }
  for (const Json& arc : layout["arcs"].items()) {
    const LbrPen pen = take_pen(arc, counts);
    package.children.push_back(
        lbr_arc({point(arc, "cx", "cy"), number(arc, "r"), number(arc, "a0"), number(arc, "a1")}, pen));
  }
  // EAGLE fills a circle whose line width is 0, which makes it a disc. Discs bypass take_pen,
  // since its minimum width would turn them into rings, and so they aren't counted as lines.
  for (const Json& disc : layout["discs"].items()) {
    const std::string_view layer = layout_layer_number(disc["layer"].as_text());
    package.children.push_back(lbr_circle(point(disc, "x", "y"), number(disc, "r"), {0, layer}));
  }
  return counts;
}

/// Around pads and lines; arcs and discs don't move the texts.
LbrBox layout_box(const std::vector<Pad>& pads, const Json& layout) {
  LbrBox box;
  // A pad at x = 2 that is 1 wide reaches from 1.5 to 2.5, hence the halves.
  for (const Pad& pad : pads) box.add_around(pad.at, pad.width / 2, pad.height / 2);
  for (const Json& line : layout["lines"].items()) {
    box.add(point(line, "x1", "y1"));
    box.add(point(line, "x2", "y2"));
  }
  return box;
}

// A list of pads

std::vector<Pad> read_pad_text(const std::string& list) {
  // Reads entries in mil into pads in millimetres: "1,0,0,60,40,rect" becomes a pad of 1.524 by
  // 1.016 without a hole. Repeated numbers pass here and are caught in checked_pad_list.
  std::vector<Pad> pads;
  for (const std::string& piece : split(list, ";")) {
    const std::string_view entry = trim(piece);
    // A semicolon at the end or a doubled one leaves an empty piece, which is skipped and not
    // counted in the messages.
    if (entry.empty()) continue;
    std::vector<std::string> fields = split(entry, ",");
    // "1, 0, 0, 60" is meant as "1,0,0,60": untrimmed, the numbers would read as 0.
    for (std::string& field : fields) field = trim(field);
    if (fields.size() < 6 || fields.size() > 7)
      throw LbrError::refused(fill("pad {}: want des,x_mil,y_mil,w_mil,h_mil,rect|round[,hole_mil], got {}",
                                   {std::to_string(pads.size() + 1), entry}));
    const auto mm = [&](std::size_t field) {
      // The hole is the one field that may be missing or empty. The length is tested first,
      // because with six fields there is no fields[6] to look at.
      if (field == 6 && (field >= fields.size() || fields[field].empty())) return 0.0;  // no hole
      if (const auto mil = parse_number(fields[field], true)) return *mil * kMmPerMil;
      throw LbrError::refused(fill("pad {}: \"{}\" is no number in mil", {fields[0], fields[field]}));
    };
    const bool round = ascii_iequals(fields[5], "round");
    const auto is_shape = [&](const char* word) { return ascii_iequals(fields[5], word); };
    // These words ask for shapes that the list can't express. They are refused because they would
    // otherwise be drawn as rectangles without a word.
    if (is_shape("oval") || is_shape("roundrect") || is_shape("circle"))  // any other word is a rectangle
      throw LbrError::refused(fill("pad {}: the shape is rect or round, not \"{}\"", {fields[0], fields[5]}));
    pads.push_back({fields[0], {mm(1), mm(2)}, mm(3), mm(4), mm(6), round, round ? 100.0 : 0.0});
  }
  return pads;
}

/// The pads of a request, and what became of their sizes.
struct ListedPads {
  LbrElements elements;
  Json resized = Json::array();
};

// Reads pad objects in millimetres. Each row adds one element, so the number of elements so far
// plus one is the row's position in a message.
ListedPads read_pad_array(const Json& request, const LbrElement& root) {
  ListedPads pads;
  for_each_row(request, "pads", [&](const Json& pad) {
    lbr_check_pad_members(pad);
    const bool is_hole = lbr_pad_tag(pad) == "hole";
    // A hole has no number. The empty text fills the optional, so that the check for a number
    // below lets holes through.
    const std::optional<std::string> number = is_hole ? "" : lbr_pad_number(pad["number"]);
    const std::vector<double> size = lbr_pad_size(pad);
    const auto require = [&](bool given, std::string_view what) {
      if (!given) throw LbrError::refused(fill("pad {}: {}", {std::to_string(pads.elements.size() + 1), what}));
    };
    require(number.has_value(), "number");
    require(!pad["at"].is_null(), "at [x, y] mm");
    require(is_hole || size.size() == 2, "sizeMm [w, h]");
    lbr_check_pad_name(*number);
    Json described = pad;
    // The default goes into a copy, since the request itself is const. new_pad then sees a
    // rectangle wherever no shape was given.
    if (pad["shape"].is_null()) described.set("shape", "rect");
    pads.elements.push_back(new_pad(described, *number, root));
    if (!is_hole) note_size(pads.elements.back(), size[0], size[1], pads.resized);
  });
  return pads;
}

/// A land pattern's pads, as its plan lists them: {name, x, y, w, h, ...}, and in its table [name, x, y, w, h].
bool lists_layout(const Json& pads) {
  // The first row decides for the whole list. Pad objects use "number" and "at" where these rows
  // have "name" and "x".
  return pads[0].is_array() || (pads[0].contains("name") && pads[0].contains("x"));
}

// Brings table rows into the form of the plan's rows, so that one reader serves both. A table row
// has no shape and therefore becomes a roundrect with the default corners.
std::vector<Pad> read_listed_layout(const Json& list) {
  Json pads = Json::array();
  for (const Json& pad : list.items()) {
    Json& row = pads.push_back(pad);
    if (!pad.is_array()) continue;
    row = Json::object({});
    // The row grows by one with each key, so its size is the index of the next column: 0 for the
    // name, 1 for x, up to 4 for h. Further columns are not read.
    for (const char* key : {"name", "x", "y", "w", "h"}) row.set(key, pad[row.size()]);
  }
  PadNames names(false);
  return read_layout_pads(Json::object({{"pads", pads}}), names);
}

ListedPads read_pad_list(const Json& request, const LbrElement& root) {
  const Json& list = request["pads"];
  if (!list.is_text() && !list.is_array()) throw LbrError::refused("pads is required");
  if (list.is_array() && !lists_layout(list)) return read_pad_array(request, root);
  ListedPads pads;
  for (const Pad& pad : list.is_text() ? read_pad_text(list.as_text()) : read_listed_layout(list)) {
    pads.elements.push_back(lbr_pad_xml(pad, lbr_bottom_layer(root)));
    note_size(pads.elements.back(), pad.width, pad.height, pads.resized);
  }
  return pads;
}

// The common gate for all forms of list. Holes are left out of the comparison because they have no
// numbers that could clash.
ListedPads checked_pad_list(const Json& request, const LbrElement& root) {
  ListedPads pads = read_pad_list(request, root);
  if (pads.elements.empty()) throw LbrError::refused("pads is empty");
  std::set<std::string> names;
  for (const LbrElement& pad : pads.elements)
    if (pad.tag != "hole" && !names.insert(lbr_name(pad)).second)
      throw LbrError::refused(fill("two pads are numbered {}", {lbr_name(pad)}));
  return pads;
}

Json create_listed_footprint(LbrElement& root, const Json& request) {
  const std::string name = text_arg(request, "name");
  if (name.empty()) throw LbrError::refused("name is required");
  ListedPads pads = checked_pad_list(request, root);

  LbrElement package = make_package(name, request["description"]);
  // Holes are measured apart from pads, so that a mounting hole beside the pads doesn't enlarge
  // the outline. Their box counts only when there is no pad.
  LbrBox box, holes;
  for (const LbrElement& pad : pads.elements) {
    if (!lbr_is_pad_tag(pad.tag)) {
      const double radius = lbr_attr_f64(pad.attributes, "drill") / 2;
      holes.add_around({lbr_attr_f64(pad.attributes, "x"), lbr_attr_f64(pad.attributes, "y")}, radius, radius);
      continue;
    }
    const LbrPadOutline outline(pad);
    box.add(outline.box.low());
    box.add(outline.box.high());
  }
  if (box.empty()) box = holes;  // a mounting hole alone
  // The count has to be taken before the splice below, which empties the list. It includes holes.
  Json made = Json::object({{"footprint", name}, {"pads", pads.elements.size()}});
  if (!pads.resized.empty()) made.set("resized", pads.resized);
  package.children.splice(package.children.end(), pads.elements);
  // Leaves 0.25 mm between the pads and the outline. The texts are placed around the widened box
  // too.
  box.widen(0.25);
  lbr_draw_outline(package.children, box.low(), box.high(), {0.1, kFabLayer});
  lbr_draw_name_texts(package.children, box, kNameTexts);
  add_package(root, std::move(package), made);
  return made;
}

}  // namespace

// Several words share a layer, and the comparison is exact: "Silk" or an empty word throws.
std::string_view layout_layer_number(std::string_view layer) {
  static constexpr std::pair<std::string_view, std::string_view> kLayers[] = {
      {"overlay", kSilkLayer},
      {"silk", kSilkLayer},
      {"fab", kFabLayer},
      {"balls", kFabLayer},
      {"courtyard", kCourtyardLayer},
      {"comment", "48"},
      {"document", "48"},
      {"copper", "1"},
      {"top", "1"},
  };
  for (const auto& [name, number] : kLayers)
    if (name == layer) return number;
  throw LbrError::refused(fill("unknown layer {}", {layer}));
}

Json lbr_create_footprint(LbrElement& root, std::string_view name, std::string_view description, const Json& layout) {
  // Lives until the answer is built, which asks it for the aliases. Without repeatedPads a number
  // that comes twice is refused.
  PadNames names(layout["repeatedPads"].is_true());
  const std::vector<Pad> pads = read_layout_pads(layout, names);

  LbrElement package = make_package(name, description.empty() ? Json() : Json(description));
  const std::string_view bottom = lbr_bottom_layer(root);
  Json resized = Json::array();
  for (const Pad& pad : pads)
    note_size(package.children.emplace_back(lbr_pad_xml(pad, bottom)), pad.width, pad.height, resized);
  LineCounts lines = draw(layout, package);
  lbr_draw_name_texts(package.children, layout_box(pads, layout), kNameTexts);
  // A layer without lines isn't in the map yet; the index operator then adds it with 0, which is
  // why `lines` can't be const.
  Json made = Json::object({{"footprint", name},
                            {"pads", pads.size()},
                            {"silkLines", lines[kSilkLayer]},
                            {"fabLines", lines[kFabLayer]},
                            {"courtyardLines", lines[kCourtyardLayer]},
                            {"padAliases", names.aliases()}});
  if (!resized.empty()) made.set("resized", resized);
  add_package(root, std::move(package), made);
  return made;
}

Json lbr_create_footprints(LbrElement& root, const Json& args) {
  Json made = Json::array();
  // Each footprint is in the tree before the next one is built, so two requests of one call can't
  // share a name either. When one throws, those before it have already been added.
  for (const Json& request : lbr_requests(args, "footprints")) made.push_back(create_listed_footprint(root, request));
  return Json::object({{"footprints", made}});
}

}  // namespace lbr
