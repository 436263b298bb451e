/*
 * Builds two JSON reports on a component and leaves the tree as it is. `lbr_read_component` goes
 * from each gate to its symbol and lists the pins there, with their pads from the component's
 * pinmap and their place measured from the symbol's body. `lbr_component_prims` counts and
 * measures what the symbols draw. Both rest on `Drawing`, which finds the body, and on
 * `read_models`, which lists the devices that have a footprint.
 */
#include "lbr/component_reader.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/drawing.h"
#include "lbr/error.h"
#include "lbr/pad_outlines.h"

namespace lbr {

namespace {

// Takes the library element, not the root. The name is found whatever its case, and a miss is
// answered with the names that there are.
const LbrElement& find_component(const LbrElement& library, std::string_view name) {
  const LbrElements& components = lbr_contents(library, "devicesets");
  if (const LbrElement* component = lbr_find_named_ci(components, "deviceset", name)) return *component;
  const std::vector<std::string> names = lbr_find_all_named(components, "deviceset");
  throw LbrError::refused(fill("no symbol {}; the library has {}", {name, join(names, ", ")}));
}

/// What callers get for a pin's `direction`; "pas" stands for those that have no number.
int electrical_code(const LbrElement& pin) {
  // A pin without the attribute is "io", the format's default, and "sup" shares the number of
  // "pwr".
  const std::string* attribute = lbr_attr(pin.attributes, "direction");
  const std::string_view direction = !attribute ? "io" : *attribute == "sup" ? "pwr" : std::string_view(*attribute);
  // The number is the place in `kPinDirections`, so reordering that list changes what callers get.
  const auto code = std::ranges::find(kPinDirections, direction);
  return static_cast<int>((code == kPinDirections.end() ? std::ranges::find(kPinDirections, "pas") : code) -
                          kPinDirections.begin());
}

// Pads come in the order of the pinmap, with a space between: a pin on pads 3 and 7 gives "3 7",
// one on no pad an empty text.
std::string joined_pads(const std::vector<LbrPinmapEntry>& pinmap, std::string_view gate, std::string_view pin) {
  std::vector<std::string> pads;
  for (const LbrPinmapEntry& entry : pinmap)
    if (entry.gate == gate && entry.pin == pin) pads.push_back(entry.pad);
  return join(pads, " ");
}

/// {type, name, device, pinmap} for each device that has a footprint, with the pads of its own pins. A device
/// without a name is null in the one answer, and empty in the other.
Json read_models(const LbrElement& component, const Json& absent_device_name) {
  Json models = Json::array();
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const std::string& package = lbr_attr_text(device.attributes, "package");
    if (package.empty()) continue;
    const std::string* name = lbr_attr(device.attributes, "name");
    // The pinmap is this device's own, so it may differ between models, whereas the pins in
    // `read_pins` share one map for the whole component.
    models.push_back(Json::object({{"type", "PCBLIB"},
                                   {"name", package},
                                   {"device", name ? Json(*name) : absent_device_name},
                                   {"pinmap", lbr_pinmap_text(lbr_device_pinmap(device))}}));
  }
  return models;
}

/// One of several neighbours with the same name: technologies repeat their attributes.
Json read_params(const LbrElement& component) {
  Json all = Json::array();
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (device.tag == "device") lbr_collect_params(device, all);
  // Only neighbours are compared, and only by name, so the first value wins: MPN=A, MPN=B gives
  // MPN=A, but VALUE, MPN, VALUE stays as three entries.
  Json params = Json::array();
  for (const Json& param : all.items())
    if (params.empty() || !(params.items().back()["name"] == param["name"])) params.push_back(param);
  return params;
}

/// What the symbols of a component draw.
struct Drawing {
  // The keys are views of the elements' tags, so the tree must outlive the drawing.
  std::map<std::string_view, int> counts;  // by tag, "arc" for curved wires
  LbrBox body;
  LbrBox polygons;

  void add(const LbrElement& element) {
    const auto point = [](const LbrElement& from, std::string_view x, std::string_view y) {
      return LbrPoint{lbr_attr_f64(from.attributes, x), lbr_attr_f64(from.attributes, y)};
    };
    // The attribute's presence decides, not its value.
    const bool is_arc = element.tag == "wire" && lbr_attr(element.attributes, "curve");
    ++counts[is_arc ? "arc" : std::string_view(element.tag)];
    // Arcs count but don't measure: their two ends wouldn't show how far they bulge. Straight
    // wires and rectangles on other layers are left out of the body too.
    const bool has_corners = (element.tag == "wire" && !is_arc) || element.tag == "rectangle";
    if (has_corners && lbr_attr_text(element.attributes, "layer") == kSymbolLayer) {
      body.add(point(element, "x1", "y1"));
      body.add(point(element, "x2", "y2"));
    }
    // Polygons have a box of their own, whatever their layer, and don't widen the body.
    if (element.tag == "polygon")
      for (const LbrElement& vertex : lbr_children(element, "vertex")) polygons.add(point(vertex, "x", "y"));
  }
};

/// What the pins stand round: the symbol's outline, else the pins themselves.
LbrBox body_of(const LbrElement& symbol) {
  Drawing drawing;
  for (const LbrElement& element : symbol.children) drawing.add(element);
  // Without this, a symbol that has no straight outline would give no edges to measure pin offsets
  // from. Pins in one column make a body of width 0.
  if (drawing.body.empty())
    for (const LbrElement& pin : lbr_children(symbol, "pin"))
      drawing.body.add({lbr_attr_f64(pin.attributes, "x"), lbr_attr_f64(pin.attributes, "y")});
  return drawing.body;
}

/// The pins of a component, and the size of its symbols, as the builder takes them.
struct ListedPins {
  Json rows = Json::array();
  double width = 0, height = 0;  // in mil

  // Adds one gate's pins. The size is that of the largest symbol in each direction, not a sum,
  // while offsets are measured from the body of the pin's own symbol.
  void add(const LbrElement& gate, int part, const LbrElement& symbol, const std::vector<LbrPinmapEntry>& pinmap) {
    const LbrBox body = body_of(symbol);
    width = std::max(width, lbr_in_mil(body.high().x - body.low().x));
    height = std::max(height, lbr_in_mil(body.high().y - body.low().y));
    for (const LbrElement& pin : lbr_children(symbol, "pin")) {
      const std::string& pin_name = lbr_name(pin);
      const int turn = static_cast<int>(lbr_read_turn(pin));
      // A pin points from its outer end into the body: unturned it points right and so stands on
      // the left, at 90 degrees it points up from the bottom.
      const bool is_upright = turn == 90 || turn == 270;
      // Pins at the top and bottom are measured from the left edge, the others down from the top
      // edge, as y grows upwards. With the top at 5.08 mm, a pin at y 2.54 has an offset of 100
      // mil.
      const double offset = is_upright ? lbr_attr_f64(pin.attributes, "x") - body.low().x
                                       : body.high().y - lbr_attr_f64(pin.attributes, "y");
      // `name` ends before an "@", which only tells pins of one name apart: GND@2 is shown as GND.
      // `pin` keeps the whole name, and the pads are looked up by that.
      rows.push_back(
          Json::object({{"des", joined_pads(pinmap, lbr_name(gate), pin_name)},
                        {"name", pin_name.substr(0, pin_name.find('@'))},
                        {"pin", pin_name},
                        {"gate", lbr_attr_json(gate.attributes, "name")},
                        {"electrical", electrical_code(pin)},
                        {"hidden", lbr_attr_text(pin.attributes, "visible") == "off"},
                        {"side", is_upright ? (turn == 90 ? "bottom" : "top") : (turn == 180 ? "right" : "left")},
                        {"offsetMil", lbr_in_mil(offset)},
                        {"part", part}}));
    }
  }
};

ListedPins read_pins(const LbrElement& library, const LbrElement& component) {
  const std::vector<LbrPinmapEntry> pinmap = lbr_existing_pinmap(component);
  ListedPins pins;
  int parts = 0;
  for (const LbrElement& gate : lbr_contents(component, "gates")) {
    // A gate whose symbol is not in the library adds no pins and uses up no part number.
    const std::string* name = gate.tag == "gate" ? lbr_attr(gate.attributes, "symbol") : nullptr;
    const LbrElement* symbol = name ? lbr_find_named(lbr_contents(library, "symbols"), "symbol", *name) : nullptr;
    // Gates that come on request belong to no numbered part: with such a one between two others,
    // the parts are 1, 0 and 2.
    if (symbol) pins.add(gate, lbr_comes_on_request(gate) ? 0 : ++parts, *symbol, pinmap);
  }
  return pins;
}

}  // namespace

Json lbr_read_component(const LbrElement& root, std::string_view name) {
  const LbrElement& library = lbr_library_elem(root);
  const LbrElement& component = find_component(library, name);
  const LbrElement* description = lbr_find_child(component.children, "description");
  const ListedPins pins = read_pins(library, component);
  Json models = Json::array();
  for (Json model : read_models(component, nullptr).items()) {
    model.set("isCurrent", models.empty());  // the first one
    models.push_back(std::move(model));
  }
  // `parts` counts every gate, also those on request or without a symbol, so it can exceed the
  // highest part number in `pins`. A size of 0 is told as null.
  return Json::object({{"libref", lbr_attr_json(component.attributes, "name")},
                       {"description", description ? trim(description->text) : ""},
                       {"displayModeCount", 1},
                       {"parts", std::ranges::count(lbr_contents(component, "gates"), "gate", &LbrElement::tag)},
                       {"pinsMode0", pins.rows.size()},
                       {"pins", pins.rows},
                       {"params", read_params(component)},
                       {"models", models},
                       {"prefix", lbr_attr_json(component.attributes, "prefix")},
                       {"bodyWidthMil", pins.width > 0 ? Json(pins.width) : Json()},
                       {"bodyHeightMil", pins.height > 0 ? Json(pins.height) : Json()}});
}

Json lbr_component_prims(const LbrElement& root, std::string_view name) {
  const LbrElement& library = lbr_library_elem(root);
  const LbrGateSymbols found = lbr_deviceset_gate_symbols(root, name);
  Drawing drawing;
  // All symbols go into one drawing, each by its own coordinates. The boxes thus lie over each
  // other: two bodies from -5 to 5 mm measure 10 mm together, not 20.
  for (const std::string& symbol_name : found.symbols)
    if (const LbrElement* symbol = lbr_find_named(lbr_contents(library, "symbols"), "symbol", symbol_name))
      for (const LbrElement& element : symbol->children) drawing.add(element);

  // Unlike the search in `find_component`, this one is exact, so it needs the name as the library
  // spells it.
  const LbrElement* component = lbr_find_named(lbr_contents(library, "devicesets"), "deviceset", found.component);
  // A tag that no symbol has is reported as 0, since reading `counts` makes the missing entry.
  // `lines` are the straight wires alone.
  return Json::object({{"symbol", found.component},
                       {"symbols", found.symbols},
                       {"pins", drawing.counts["pin"]},
                       {"lines", drawing.counts["wire"]},
                       {"rectangles", drawing.counts["rectangle"]},
                       {"polylines", drawing.counts["polygon"]},
                       {"circles", drawing.counts["circle"]},
                       {"arcs", drawing.counts["arc"]},
                       {"texts", drawing.counts["text"]},
                       {"bodyRectMil", lbr_box_in_mil(drawing.body)},
                       {"polyBboxMil", lbr_box_in_mil(drawing.polygons)},
                       {"displayModes", 1},
                       {"models", read_models(*component, "")}});
}

}  // namespace lbr
