/*
 * Turns the text of a library into JSON with its footprints and components. The 3D bodies are
 * gathered first, by footprint name, so that each footprint can pick up its own. Footprints are
 * then described from their drawing, and the devices that use them decide which touching pads are
 * worth reporting. Each device becomes one component, whose pins come from the best source it has:
 * its connects, else a pin map kept in an attribute, else the bare symbols. Nearly all helpers
 * read the same parsed tree, which must stay alive and unchanged while they hold pointers into it.
 */
#include "lbr/describe_library.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "core/base/numbers.h"
#include "core/base/order_rules.h"
#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/drawing.h"
#include "lbr/element.h"
#include "lbr/fusion_form.h"
#include "lbr/json_pad.h"
#include "lbr/lint.h"
#include "lbr/pad_outlines.h"

namespace lbr {

namespace {

/// The 3D bodies of each footprint, by its name.
using Bodies = std::map<std::string, Json>;

// Gives the whole text when the separator is missing, as find then answers npos: "3@2" becomes
// "3", and "3" stays. The result is a view into `text`.
std::string_view before(std::string_view text, char separator) { return text.substr(0, text.find(separator)); }

Bodies read_bodies(const LbrElement& library) {
  Bodies bodies;
  for (const LbrElement& package3d : lbr_contents(library, "packages3d")) {
    if (package3d.tag != "package3d") continue;
    const char* urn = lbr_attr(package3d.attributes, "urn") ? "urn" : "wip_urn";
    const Json body = Json::object(
        {{"name", lbr_attr_json(package3d.attributes, "name")}, {"urn", lbr_attr_json(package3d.attributes, urn)}});
    // A body may be listed for several footprints and is then added to each of them.
    for (const LbrElement& instance : lbr_contents(package3d, "packageinstances"))
      if (const std::string* footprint = lbr_attr(instance.attributes, "name")) bodies[*footprint].push_back(body);
  }
  return bodies;
}

bool is_turned_a_quarter(const LbrElement& pad) {
  // Rounds to the nearest quarter turn and asks whether that is odd: 270 / 90 = 3 leaves 1, while
  // 180 / 90 = 2 leaves 0. 45 degrees round up to a quarter. fmod keeps the sign, so -90 gives -1,
  // hence the outer abs.
  return std::abs(std::fmod(std::round(lbr_read_turn(pad) / 90), 2)) == 1;
}

/// Null for what is no pad.
Json describe_pad(const LbrElement& element) {
  const auto number = [&](std::string_view key) { return lbr_attr_f64(element.attributes, key); };
  const bool is_hole = element.tag == "hole";
  if (!is_hole && element.tag != "smd" && element.tag != "pad") return {};

  Json pad = Json::object({{"number", is_hole ? "" : lbr_name(element)}, {"x", number("x")}, {"y", number("y")}});
  // For a hole the drill is the final size; for a plated pad it is replaced below by the size of
  // its land.
  double width = number(element.tag == "smd" ? "dx" : "drill"), height = number(element.tag == "smd" ? "dy" : "drill");
  if (element.tag == "pad" && number("drill") > 0) {  // without a hole it is no pad at all: 0 by 0
    const LbrThroughLand land = lbr_read_through_land(element);
    width = land.width();
    height = land.height();
  }
  const bool is_turned = is_turned_a_quarter(element);
  // Width and height are given as they lie on the board: an smd of 1.5 by 0.6 at 90 degrees
  // becomes w 0.6 and h 1.5. Slanted pads get no bounding box, only the nearer of the two ways.
  pad.set("w", is_turned ? height : width);
  pad.set("h", is_turned ? width : height);
  if (element.tag == "smd") {
    if (lbr_attr_text(element.attributes, "layer") == "16") pad.set("bottom", true);
    // Leaves before "hole" is set, so that only drilled elements have this key.
    return pad;
  }
  pad.set("hole", number("drill"));
  if (is_hole) {
    pad.set("mechanical", true);
    pad.set("plated", false);
  }
  return pad;
}

/// Its gate and name; both empty for a free pad.
std::pair<std::string, std::string> pin_of_pad(const LbrElement& device, const std::string& pad) {
  for (const LbrPinmapEntry& entry : lbr_device_pinmap(device))
    if (entry.pad == pad) return {entry.gate, entry.pin};
  return {};
}

/// The points that a drawing element names: the ends of a wire, the corners of a polygon.
void add_points(const LbrElement& element, Json& points) {
  const auto add = [&](const LbrElement& from, std::string_view x, std::string_view y) {
    points.push_back(Json::array({lbr_attr_f64(from.attributes, x), lbr_attr_f64(from.attributes, y)}));
  };
  // Each pair is tried on its own: a wire gives two points, a rectangle two opposite corners, and
  // an element with a single x and y just that point. A polygon has none of these and gets its
  // points from its vertices.
  for (const auto& [x, y] : {std::pair("x1", "y1"), std::pair("x2", "y2"), std::pair("x", "y")})
    if (lbr_attr(element.attributes, x)) add(element, x, y);
  for (const LbrElement& vertex : lbr_children(element, "vertex")) add(vertex, "x", "y");
}

/// The pads that touch each other and aren't on one pin wherever the footprint is used.
Json describe_touching(const LbrElement& library, const LbrElement& package) {
  Json touching = Json::array();
  for (const LbrPadPair& pair : lbr_touching_pads(package)) {
    const auto& [one, other] = pair;
    bool is_used = false, is_one_pin = true;
    for (const LbrElement& component : lbr_contents(library, "devicesets"))
      for (const LbrElement& device : lbr_contents(component, "devices")) {
        if (lbr_attr_text(device.attributes, "package") != lbr_name(package)) continue;
        is_used = true;
        // Two free pads both answer an empty pair and so count as one pin. One free pad beside a
        // connected one does not.
        is_one_pin &= pin_of_pad(device, lbr_name(*one)) == pin_of_pad(device, lbr_name(*other));
      }
    // A single device that puts the two pads on different pins is enough to report them. Where no
    // device uses the footprint, only the pad numbers can tell.
    if (is_used ? !is_one_pin : !lbr_have_one_number(pair))
      touching.push_back(Json::array({lbr_name(*one), lbr_name(*other)}));
  }
  return touching;
}

Json describe_footprint(const LbrElement& library, const LbrElement& package, const Bodies& bodies) {
  Json pads = Json::array();
  Json courtyard = Json::array();
  int silk = 0;
  bool is_drawn_below = false;
  for (const LbrElement& child : package.children) {
    if (Json pad = describe_pad(child); !pad.is_null()) pads.push_back(std::move(pad));
    const std::string& layer = lbr_attr_text(child.attributes, "layer");
    if (layer == kCourtyardLayer) add_points(child, courtyard);
    if (layer == kSilkLayer) ++silk;
    is_drawn_below |= layer == "22" || layer == "52";  // the bottom's silkscreen and documentation
  }
  // Looked up with find, since `bodies` is const and a footprint may have no body.
  const auto own_bodies = bodies.find(lbr_name(package));
  const LbrElement* description = lbr_find_child(package.children, "description");
  return Json::object({{"name", lbr_name(package)},
                       {"pads", std::move(pads)},
                       {"touching", describe_touching(library, package)},
                       {"drawnBelow", is_drawn_below},
                       {"courtyard", std::move(courtyard)},
                       // A list, of which the engine only asks whether it is empty.
                       {"silk", silk > 0 ? Json::array({static_cast<double>(silk)}) : Json::array()},
                       {"bodies", own_bodies == bodies.end() ? Json::array() : own_bodies->second},
                       {"description", description ? trim(description->text) : ""}});
}

Json pin(std::string_view number, Json name) { return Json::object({{"number", number}, {"name", std::move(name)}}); }

/// Also those that have no pad.
Json pins_from_connects(const LbrElement& library, const LbrElement& deviceset, const LbrElement& device) {
  Json pins = Json::array();
  std::set<std::pair<std::string, std::string>> joined;
  for (const LbrElement& connect : lbr_contents(device, "connects")) {
    if (connect.tag != "connect") continue;
    const std::string& gate = lbr_attr_text(connect.attributes, "gate");
    joined.emplace(gate, lbr_attr_text(connect.attributes, "pin"));
    // A pin on several pads gives one entry for each: "2 3@2" becomes number 2 with pad 2, and
    // number 3 with pad 3@2. The number loses the suffix, while `pad` keeps the full name.
    for (const std::string& pad : split_words(lbr_attr_text(connect.attributes, "pad")))
      pins.push_back(pin(before(pad, '@'), lbr_attr_json(connect.attributes, "pin"))
                         .merge(Json::object({{"gate", gate}, {"pad", pad}})));
  }
  // Must come before the unjoined pins are added. An empty answer sends `describe_device` to its
  // next source, and a list of pins without numbers would hide the pin map.
  if (pins.empty()) return pins;
  for (const auto& [gate, name] : lbr_component_pins(library, deviceset))
    if (!joined.contains({gate, name})) pins.push_back(pin("", name));
  return pins;
}

/// Unlike `lbr_existing_pinmap` it takes an item without a gate, such as "1:A".
Json pins_from_pin_map(std::string_view pin_map) {
  Json pins = Json::array();
  for (const std::string& item : split(pin_map, ";")) {
    const std::size_t colon = item.find(':');
    if (colon == std::string::npos) continue;
    // The first dot parts gate and pin, so in "1:G$1.A" the pin is A, and later dots stay in the
    // pin's name. The separators are sought in the raw text, before the pieces go through
    // `lbr_pinmap_name`.
    const std::string place = item.substr(colon + 1);  // gate and pin, or the pin alone
    const std::size_t dot = place.find('.');
    pins.push_back(pin(lbr_pinmap_name(item.substr(0, colon)),
                       lbr_pinmap_name(dot == std::string::npos ? place : place.substr(dot + 1))));
  }
  return pins;
}

/// One for each gate.
std::vector<const LbrElement*> symbols_of(const LbrElement& deviceset, const LbrElement& library) {
  std::vector<const LbrElement*> symbols;
  // A gate without a symbol, or with one that the library lacks, is passed over. Two gates with
  // the same symbol give it twice, so `pins_from_symbols` lists its pins twice too.
  for (const LbrElement& gate : lbr_contents(deviceset, "gates"))
    if (const std::string* name = lbr_attr(gate.attributes, "symbol"))
      if (const LbrElement* symbol = lbr_find_named(lbr_contents(library, "symbols"), "symbol", *name))
        symbols.push_back(symbol);
  return symbols;
}

Json pins_from_symbols(const LbrElement& deviceset, const LbrElement& library) {
  Json pins = Json::array();
  for (const LbrElement* symbol : symbols_of(deviceset, library))
    for (const LbrElement& each : lbr_children(*symbol, "pin"))
      pins.push_back(pin("", lbr_attr_json(each.attributes, "name")));
  return pins;
}

/// A symbol that several gates have counts once.
Json describe_stacked_pins(const LbrElement& deviceset, const LbrElement& library) {
  // The set drops repeats and also fixes the order, so the answer doesn't depend on the order of
  // the gates.
  std::set<std::string> stacked;
  for (const LbrElement* symbol : symbols_of(deviceset, library))
    for (std::string& pins : lbr_stacked_pins(*symbol)) stacked.insert(std::move(pins));
  return std::vector<std::string>(stacked.begin(), stacked.end());
}

/// The value of the attribute that `is_meant`, empty without one. Of several technologies the first that has it counts.
template <typename Test>
std::string value_in_technologies(const LbrElement& device, const Test& is_meant) {
  std::string value;
  for (const LbrElement* technology : lbr_find_all_deep(device, "technology")) {
    // Within one technology a later match replaces an earlier one. The search goes on to the next
    // technology as long as the value is empty.
    for (const LbrElement& attribute : lbr_children(*technology, "attribute"))
      if (is_meant(attribute)) value = lbr_attr_text(attribute.attributes, "value");
    if (!value.empty()) break;
  }
  return value;
}

// Blank values are refused here because `value_in_technologies` would otherwise let a blank
// attribute overwrite a part number found before it.
bool is_part_number(const LbrElement& attribute) {
  return order_number_source(lbr_name(attribute)) == "MAKER" &&
         !trim(lbr_attr_text(attribute.attributes, "value")).empty();
}

Json describe_device(const LbrElement& device, const LbrElement& deviceset, bool is_only_device,
                     const LbrElement& library) {
  const std::string pin_map = value_in_technologies(
      device, [](const LbrElement& attribute) { return lbr_name(attribute) == kPinmapAttribute; });
  Json pins = pins_from_connects(library, deviceset, device);
  // Only connects give a gate and a pad for each pin. A pin map still gives numbers, and symbols
  // give names alone.
  if (pins.empty()) pins = pin_map.empty() ? pins_from_symbols(deviceset, library) : pins_from_pin_map(pin_map);

  // The device's name is added only where it tells siblings apart: with several devices, BSS138
  // and -SOT become BSS138-SOT, while a sole device goes by the component's name.
  Json component = Json::object({{"name", lbr_name(deviceset) + (is_only_device ? "" : lbr_name(device))},
                                 {"pins", std::move(pins)},
                                 {"component", lbr_name(deviceset)},
                                 {"footprint", lbr_attr_text(device.attributes, "package")},
                                 {"partNumber", value_in_technologies(device, is_part_number)}});
  // The key is left out when there is nothing to tell, unlike the others, which are there even
  // when empty.
  if (Json stacked = describe_stacked_pins(deviceset, library); !stacked.empty())
    component.set("stackedPins", std::move(stacked));
  return component;
}

}  // namespace

Json lbr_describe_library(std::string_view text) {
  const LbrElement root = lbr_parse_to_read(text);
  const LbrElement& library = lbr_library_elem(root);

  const Bodies bodies = read_bodies(library);
  Json footprints = Json::array();
  for (const LbrElement& package : lbr_contents(library, "packages"))
    if (package.tag == "package") footprints.push_back(describe_footprint(library, package, bodies));

  Json components = Json::array();
  for (const LbrElement& deviceset : lbr_contents(library, "devicesets")) {
    if (deviceset.tag != "deviceset") continue;
    const LbrElements& devices = lbr_contents(deviceset, "devices");
    // Counts only real devices, so that other elements among them don't lengthen the name of a
    // sole device.
    const bool is_only_device = std::ranges::count(devices, "device", &LbrElement::tag) <= 1;
    for (const LbrElement& device : devices)
      if (device.tag == "device") components.push_back(describe_device(device, deviceset, is_only_device, library));
  }
  // The key "symbols" holds the components, one entry per device, and not the drawn symbols of the
  // library.
  return Json::object({{"footprints", std::move(footprints)}, {"symbols", std::move(components)}});
}

}  // namespace lbr
