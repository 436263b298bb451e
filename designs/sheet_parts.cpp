#include "designs/sheet_parts.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include <utility>

#include "core/base/text.h"
#include "designs/sheet_document.h"

using namespace lbr;

namespace designs {

namespace {

constexpr double kMilPerMm = 39.37007874015748;
constexpr std::size_t kLongestDescription = 240;

/// Where a part's first gate stands.
struct SheetPlacement {
  std::size_t sheet;
  double x, y;
  std::string rotation;
  int gates = 0;
};
using Placements = std::unordered_map<std::string, SheetPlacement>;

Placements find_placements(const LbrElement& schematic) {
  Placements placements;
  std::size_t number = 0;
  for (const LbrElement& sheet : lbr_contents(schematic, "sheets")) {
    if (sheet.tag != "sheet") continue;
    ++number;
    for (const LbrElement* instance : lbr_find_all_deep(sheet, "instance")) {
      const LbrAttributes& attributes = instance->attributes;
      const std::string* rotation = lbr_attr(attributes, "rot");
      const SheetPlacement here{number, lbr_attr_f64(attributes, "x"), lbr_attr_f64(attributes, "y"),
                                rotation ? *rotation : "R0"};
      SheetPlacement& first = placements.try_emplace(lbr_attr_text(attributes, "part"), here).first->second;
      ++first.gates;
    }
  }
  return placements;
}

std::string_view pin_electrical(std::string_view direction) {
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {
      {"in", "input"},    {"out", "output"}, {"oc", "open_collector"}, {"pwr", "power"},
      {"pas", "passive"}, {"hiz", "hiz"},    {"sup", "supply"},        {"nc", "not_connected"}};
  for (const auto& [own, word] : kWords)
    if (own == direction) return word;
  return "io";
}

void add_pin(Json& pins, const LbrElement& pin, const std::string& gate, const PinPadMap& connects) {
  const std::string* direction = lbr_attr(pin.attributes, "direction");
  const auto found = connects.find(pin_key(gate, lbr_name(pin)));
  // A pin without a pad, as of a supply symbol, is listed all the same.
  const bool has_pads = found != connects.end() && !found->second.empty();
  for (const std::string& pad : has_pads ? found->second : std::vector<std::string>{""})
    pins.push_back(Json::object({{"number", pad},
                                 {"name", lbr_name(pin)},
                                 {"gate", gate},
                                 {"electrical", pin_electrical(direction ? *direction : "io")},
                                 {"direction", direction ? *direction : "io"}}));
}

Json read_pins(const LbrElement& part, const LbrElement& deviceset, const SheetLibraryIndex& libraries) {
  Json pins = Json::array();
  const PinPadMap connects =
      sheet_device_connects(sheet_find_device(deviceset, lbr_attr_text(part.attributes, "device")));
  for (const LbrElement& gate : lbr_contents(deviceset, "gates")) {
    const LbrElement* symbol =
        gate.tag == "gate" ? libraries.symbol(part, lbr_attr_text(gate.attributes, "symbol")) : nullptr;
    if (!symbol) continue;
    for (const LbrElement* pin : lbr_find_all_deep(*symbol, "pin")) add_pin(pins, *pin, lbr_name(gate), connects);
  }
  return pins;
}

std::string description_of(const LbrElement* deviceset) {
  const LbrElement* description = deviceset ? lbr_find_child(deviceset->children, "description") : nullptr;
  return description ? first_chars(trim(description->text), kLongestDescription) : std::string();
}

std::size_t gate_count(const LbrElement* deviceset) {
  return deviceset ? std::ranges::count(lbr_contents(*deviceset, "gates"), "gate", &LbrElement::tag) : 0;
}

void add_placement(Json& component, const SheetPlacement& placement) {
  component.set("sheet", placement.sheet);
  component.set("xMil", std::round(placement.x * kMilPerMm));
  component.set("yMil", std::round(placement.y * kMilPerMm));
  component.set("xMm", placement.x);
  component.set("yMm", placement.y);
  component.set("orientation", placement.rotation);
  component.set("gatesPlaced", placement.gates);
}

void add_part_number(Json& component, const LbrElement& part) {
  for (const LbrElement& attribute : lbr_children(part, "attribute")) {
    if (!ascii_iequals(lbr_name(attribute), "MPN")) continue;
    component.set("partNumber", lbr_attr_text(attribute.attributes, "value"));
    return;
  }
}

Json read_params(const LbrElement& part) {
  Json params = Json::object();
  for (const LbrElement& attribute : lbr_children(part, "attribute"))
    params.set(lbr_name(attribute), lbr_attr_text(attribute.attributes, "value"));
  return params;
}

Json read_component(const LbrElement& part, const LbrElement* deviceset) {
  const auto text = [&](std::string_view key) -> const std::string& { return lbr_attr_text(part.attributes, key); };
  return Json::object({{"designator", text("name")},
                       {"libReference", text("deviceset") + text("device")},
                       {"deviceset", text("deviceset")},
                       {"device", text("device")},
                       {"comment", text("value")},
                       {"description", description_of(deviceset)},
                       {"uniqueId", text("name")},
                       {"sourceLibrary", text("library")},
                       {"partCount", gate_count(deviceset)}});
}

}  // namespace

SheetParts read_sheet_parts(const LbrElement& schematic, const SheetPartsOptions& options) {
  const SheetLibraryIndex libraries(schematic);
  const Placements placements = find_placements(schematic);
  SheetParts parts;
  for (const LbrElement& part : lbr_contents(schematic, "parts")) {
    if (part.tag != "part") continue;
    const LbrElement* deviceset = libraries.deviceset(part);
    Json component = read_component(part, deviceset);
    if (const auto placement = placements.find(lbr_name(part)); placement != placements.end())
      add_placement(component, placement->second);
    add_part_number(component, part);
    if (options.params) component.set("params", read_params(part));
    if (!deviceset) parts.unknown_devicesets.push_back(lbr_name(part));
    if (options.pins) component.set("pins", deviceset ? read_pins(part, *deviceset, libraries) : Json::array());
    parts.components.push_back(std::move(component));
  }
  parts.sheets = std::ranges::count(lbr_contents(schematic, "sheets"), "sheet", &LbrElement::tag);
  parts.modules = lbr_find_all_deep(schematic, "module").size();
  return parts;
}

}  // namespace designs
