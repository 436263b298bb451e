#include "lbr/component_reader.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/drawing.h"
#include "lbr/error.h"

namespace lbr {

namespace {

const LbrElement& find_component(const LbrElement& library, std::string_view name) {
  const LbrElements& components = lbr_contents(library, "devicesets");
  if (const LbrElement* component = lbr_find_named_ci(components, "deviceset", name)) return *component;
  const std::vector<std::string> names = lbr_find_all_named(components, "deviceset");
  throw LbrError::refused(fill("no symbol {}; the library has {}", {name, join(names, ", ")}));
}

/// A pin's `direction`, as callers get it.
enum Electrical {
  kInput = 0,
  kInputOutput = 1,
  kOutput = 2,
  kOpenCollector = 3,
  kPassive = 4,
  kHighImpedance = 5,
  kPower = 7
};

Electrical electrical_code(const LbrElement& pin) {
  static const std::map<std::string_view, Electrical> kCodes = {
      {"in", kInput},          {"io", kInputOutput}, {"out", kOutput}, {"oc", kOpenCollector},
      {"hiz", kHighImpedance}, {"pwr", kPower},      {"sup", kPower}};
  const std::string* direction = lbr_attr(pin.attributes, "direction");
  const auto found = kCodes.find(direction ? *direction : "io");
  return found == kCodes.end() ? kPassive : found->second;
}

std::string joined_pads(const std::vector<LbrPinmapEntry>& pinmap, std::string_view gate, std::string_view pin) {
  std::vector<std::string> pads;
  for (const LbrPinmapEntry& entry : pinmap)
    if (entry.gate == gate && entry.pin == pin) pads.push_back(entry.pad);
  return join(pads, " ");
}

Json read_pins(const LbrElement& library, const LbrElement& component) {
  const std::vector<LbrPinmapEntry> pinmap = lbr_existing_pinmap(component);
  Json pins = Json::array();
  for (const LbrElement& gate : lbr_contents(component, "gates")) {
    const std::string* name = gate.tag == "gate" ? lbr_attr(gate.attributes, "symbol") : nullptr;
    const LbrElement* symbol = name ? lbr_find_named(lbr_contents(library, "symbols"), "symbol", *name) : nullptr;
    if (!symbol) continue;
    for (const LbrElement& pin : lbr_children(*symbol, "pin")) {
      const std::string& pin_name = lbr_name(pin);
      pins.push_back(Json::object({{"des", joined_pads(pinmap, lbr_name(gate), pin_name)},
                                   {"name", pin_name.substr(0, pin_name.find('@'))},
                                   {"pin", pin_name},
                                   {"gate", lbr_attr_json(gate.attributes, "name")},
                                   {"electrical", static_cast<int>(electrical_code(pin))},
                                   {"hidden", lbr_attr_text(pin.attributes, "visible") == "off"}}));
    }
  }
  return pins;
}

/// {type, name, device, pinmap} for each device that has a footprint, with the pads of its own pins. A device
/// without a name is null in the one answer, and empty in the other.
Json read_models(const LbrElement& component, const Json& absent_device_name) {
  Json models = Json::array();
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const std::string& package = lbr_attr_text(device.attributes, "package");
    if (package.empty()) continue;
    const std::string* name = lbr_attr(device.attributes, "name");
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
  Json params = Json::array();
  for (const Json& param : all.items())
    if (params.empty() || !(params.items().back()["name"] == param["name"])) params.push_back(param);
  return params;
}

/// What the symbols of a component draw.
struct Drawing {
  std::map<std::string_view, int> counts;  // by tag, "arc" for curved wires
  LbrBox body;
  LbrBox polygons;

  void add(const LbrElement& element) {
    const auto point = [](const LbrElement& from, std::string_view x, std::string_view y) {
      return LbrPoint{lbr_attr_f64(from.attributes, x), lbr_attr_f64(from.attributes, y)};
    };
    const bool is_arc = element.tag == "wire" && lbr_attr(element.attributes, "curve");
    ++counts[is_arc ? "arc" : std::string_view(element.tag)];
    const bool has_corners = (element.tag == "wire" && !is_arc) || element.tag == "rectangle";
    if (has_corners && lbr_attr_text(element.attributes, "layer") == kSymbolLayer) {
      body.add(point(element, "x1", "y1"));
      body.add(point(element, "x2", "y2"));
    }
    if (element.tag == "polygon")
      for (const LbrElement& vertex : lbr_children(element, "vertex")) polygons.add(point(vertex, "x", "y"));
  }
};

}  // namespace

Json lbr_read_component(const LbrElement& root, std::string_view name) {
  const LbrElement& library = lbr_library_elem(root);
  const LbrElement& component = find_component(library, name);
  const LbrElement* description = lbr_find_child(component.children, "description");
  const Json pins = read_pins(library, component);
  Json models = Json::array();
  for (Json model : read_models(component, nullptr).items()) {
    model.set("isCurrent", models.empty());  // the first one
    models.push_back(std::move(model));
  }
  return Json::object({{"libref", lbr_attr_json(component.attributes, "name")},
                       {"description", description ? trim(description->text) : ""},
                       {"displayModeCount", 1},
                       {"parts", std::ranges::count(lbr_contents(component, "gates"), "gate", &LbrElement::tag)},
                       {"pinsMode0", pins.size()},
                       {"pins", pins},
                       {"params", read_params(component)},
                       {"models", models},
                       {"prefix", lbr_attr_json(component.attributes, "prefix")}});
}

Json lbr_component_prims(const LbrElement& root, std::string_view name) {
  const LbrElement& library = lbr_library_elem(root);
  const LbrGateSymbols found = lbr_deviceset_gate_symbols(root, name);
  Drawing drawing;
  for (const std::string& symbol_name : found.symbols)
    if (const LbrElement* symbol = lbr_find_named(lbr_contents(library, "symbols"), "symbol", symbol_name))
      for (const LbrElement& element : symbol->children) drawing.add(element);

  const LbrElement* component = lbr_find_named(lbr_contents(library, "devicesets"), "deviceset", found.component);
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
