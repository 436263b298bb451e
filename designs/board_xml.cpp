#include "designs/board_xml.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

using namespace lbr;

namespace designs {

namespace {

constexpr int kFileDecimals = 9;

struct Attributes {
  const LbrElement& element;
  double operator[](std::string_view key) const { return lbr_attr_f64(element.attributes, key); }
};

/// The attributes that hold places; the last three are a teardrop's.
constexpr std::pair<std::string_view, std::string_view> kPlaceKeys[] = {
    {"x", "y"}, {"x1", "y1"}, {"x2", "y2"}, {"x3", "y3"}, {"vx", "vy"}, {"bx", "by"}, {"tx", "ty"}};

/// What the vias of a stitch look like: it stands at (0, 0), which is no place on the board.
bool is_via_template(const LbrElement& element) { return element.tag == "template"; }

bool lies_across(const LbrElement& smd) { return std::llround(element_rotation(smd.attributes) / 90) % 2 != 0; }

void add_to_box(LbrBox& box, const LbrElement& child) {
  const Attributes at{child};
  if (child.tag == "smd") {
    double half_width = at["dx"] / 2, half_height = at["dy"] / 2;
    if (lies_across(child)) std::swap(half_width, half_height);
    box.add_around({at["x"], at["y"]}, half_width, half_height);
  } else if (child.tag == "pad") {
    const double half = std::max(at["diameter"], 1.6 * at["drill"]) / 2;
    box.add_around({at["x"], at["y"]}, half, half);
  } else if (child.tag == "wire") {
    const double half = at["width"] / 2;
    box.add_around({at["x1"], at["y1"]}, half, half);
    box.add_around({at["x2"], at["y2"]}, half, half);
  } else if (child.tag == "circle") {
    const double half = at["radius"] + at["width"] / 2;
    box.add_around({at["x"], at["y"]}, half, half);
  } else if (child.tag == "rectangle") {
    box.add({at["x1"], at["y1"]});
    box.add({at["x2"], at["y2"]});
  }
}

void add_to_rough_box(LbrBox& box, const LbrElement& shape) {
  const Attributes at{shape};
  const auto add_square = [&](double x, double y, double half) { box.add_around({x, y}, half, half); };
  if (shape.tag == "smd") {
    add_square(at["x"], at["y"], std::max(at["dx"], at["dy"]) / 2);
  } else if (shape.tag == "pad") {
    add_square(at["x"], at["y"], lbr_attr(shape.attributes, "diameter") ? at["diameter"] / 2 : 0.5);
  } else if (shape.tag == "wire") {
    add_square(at["x1"], at["y1"], at["width"]);
    add_square(at["x2"], at["y2"], at["width"]);
  } else if (shape.tag == "circle") {
    add_square(at["x"], at["y"], at["radius"] + at["width"]);
  } else if (shape.tag == "rectangle") {
    box.add({at["x1"], at["y1"]});
    box.add({at["x2"], at["y2"]});
  } else if (shape.tag == "vertex") {
    box.add({at["x"], at["y"]});
  }
}

}  // namespace

double element_rotation(const LbrAttributes& attributes) {
  std::string_view text = lbr_attr_text(attributes, "rot");
  text.remove_prefix(std::min(text.find_first_not_of("MS"), text.size()));
  return text.starts_with('R') ? parse_float(text.substr(1)).value_or(0) : 0;
}

std::vector<PadPlace> package_pads(const LbrElement& package) {
  std::vector<PadPlace> pads;
  for (const LbrElement& child : package.children) {
    const std::string* name = lbr_attr(child.attributes, "name");
    if (name && (child.tag == "smd" || child.tag == "pad"))
      pads.push_back({*name, {lbr_attr_f64(child.attributes, "x"), lbr_attr_f64(child.attributes, "y")}});
  }
  return pads;
}

LbrBox package_extents(const LbrElement& package) {
  LbrBox box;
  for (const LbrElement& child : package.children) add_to_box(box, child);
  if (box.empty()) box.add_around({}, 0.5, 0.5);
  return box;
}

LbrBox rotated_package_extents(const LbrElement& package, double rotation) {
  const LbrBox box = package_extents(package);
  LbrBox turned;
  for (const double x : {box.low().x, box.high().x})
    for (const double y : {box.low().y, box.high().y}) turned.add(on_board({x, y}, {}, rotation));
  return turned;
}

LbrBox footprint_extents(const LbrElement& drawing) {
  LbrBox box;
  lbr_visit(drawing, [&](const LbrElement& shape) { add_to_rough_box(box, shape); });
  if (box.empty()) box.add_around({}, 3, 3);
  return box;
}

LbrPoint on_board(LbrPoint in_package, LbrPoint origin, double rotation) {
  const double angle = rotation * (std::numbers::pi / 180);
  const double cosine = std::cos(angle), sine = std::sin(angle);
  return {origin.x + in_package.x * cosine - in_package.y * sine,
          origin.y + in_package.x * sine + in_package.y * cosine};
}

void shift_element_tree(LbrElement& element, double dx, double dy) {
  if (is_via_template(element)) return;
  for (const auto& [x_key, y_key] : kPlaceKeys)
    for (auto& [key, value] : element.attributes) {
      if (key != x_key && key != y_key) continue;
      // As exact as Fusion's files: copper may keep its distance to a hair.
      if (const auto number = parse_float(value))
        value = plain_number_text(round_to(*number + (key == x_key ? dx : dy), kFileDecimals) + 0.0);
    }
  for (LbrElement& child : element.children) shift_element_tree(child, dx, dy);
}

void add_places(LbrBox& box, const LbrElement& element) {
  if (is_via_template(element)) return;
  for (const auto& [x_key, y_key] : kPlaceKeys)
    if (lbr_attr(element.attributes, x_key)) box.add({Attributes{element}[x_key], Attributes{element}[y_key]});
  for (const LbrElement& child : element.children) add_places(box, child);
}

bool reaches_beyond(const LbrBox& inner, const LbrBox& outer) {
  return inner.high().x > outer.high().x || inner.low().y < outer.low().y || inner.low().x < outer.low().x ||
         inner.high().y > outer.high().y;
}

void remove_attribute(LbrElement& element, std::string_view key) {
  std::erase_if(element.attributes, [&](const auto& attribute) { return attribute.first == key; });
}

std::vector<LbrElement*> outline_wires_of(LbrElement& plain) {
  std::vector<LbrElement*> wires;
  for (LbrElement& wire : lbr_children(plain, "wire"))
    if (lbr_attr_text(wire.attributes, "layer") == kOutlineLayer) wires.push_back(&wire);
  return wires;
}

const LbrElement& library_packages(const LbrElement& library_root) {
  if (const LbrElement* packages = lbr_find_deep(library_root, "packages")) return *packages;
  throw LbrError::refused("the library has no <packages>");
}

bool is_body_of(const LbrElement& package3d, std::string_view package) {
  return lbr_find_named(lbr_contents(package3d, "packageinstances"), "packageinstance", package) != nullptr;
}

const std::string& package3d_link(const LbrElement& package3d) {
  const std::string* work_in_progress = lbr_attr(package3d.attributes, "wip_urn");
  return work_in_progress ? *work_in_progress : lbr_attr_text(package3d.attributes, "urn");
}

LbrElement& board_section(LbrElement& board, std::string_view tag) {
  LbrElement* section = lbr_find_child(board.children, tag);
  return section ? *section : board.children.emplace_back(lbr_element_new(tag));
}

LbrElement& board_of(LbrElement& document) {
  if (LbrElement* board = lbr_find_deep(document, "board")) return *board;
  throw LbrError::refused("not a board: no <board>");
}

const LbrElement* package_of_part(const LbrElement& board, const LbrElement& part) {
  const auto text = [&](std::string_view key) -> const std::string& { return lbr_attr_text(part.attributes, key); };
  const LbrElement* found = nullptr;
  for (const LbrElement& library : lbr_contents(board, "libraries")) {
    if (!ascii_iequals(lbr_name(library), text("library"))) continue;
    const LbrElement* package = lbr_find_named_ci(lbr_contents(library, "packages"), "package", text("package"));
    // Two libraries may bear one name and differ in their address in the cloud.
    const bool is_its_library = lbr_attr_text(library.attributes, "urn") == text("library_urn");
    if (package && (!found || is_its_library)) found = package;
  }
  return found;
}

LbrElement& signal_named(LbrElement& signals, const std::string& name) {
  if (LbrElement* signal = lbr_find_named(signals.children, "signal", name)) return *signal;
  if (const LbrElement* other = lbr_find_named_ci(signals.children, "signal", name))
    throw LbrError::refused(
        fill("{} and {} would be two nets that no verb tells apart: write one net's name in one way",
             {lbr_name(*other), name}));
  return signals.children.emplace_back(lbr_element_with_attrs("signal", {{"name", name}}));
}

}  // namespace designs
