#include "lbr/component.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

void read_connects(const LbrElement& device, std::vector<LbrPinmapEntry>& pinmap) {
  for (const LbrElement& connect : lbr_contents(device, "connects")) {
    if (connect.tag != "connect") continue;
    for (const std::string& pad : split(lbr_attr_text(connect.attributes, "pad"), " "))
      if (!pad.empty())
        pinmap.push_back({pad, lbr_attr_text(connect.attributes, "gate"), lbr_attr_text(connect.attributes, "pin")});
  }
}

void read_pinmap_attributes(const LbrElement& technologies, std::vector<LbrPinmapEntry>& pinmap) {
  for (const LbrElement* attribute : lbr_find_all_deep(technologies, "attribute")) {
    if (lbr_name(*attribute) != kPinmapAttribute) continue;
    for (const std::string& item : split(lbr_attr_text(attribute->attributes, "value"), ";")) {
      const std::size_t colon = item.find(':');
      const std::size_t point = colon == std::string::npos ? colon : item.find('.', colon);
      if (point == std::string::npos) continue;
      pinmap.push_back({item.substr(0, colon), item.substr(colon + 1, point - colon - 1), item.substr(point + 1)});
    }
  }
}

}  // namespace

LbrElement& lbr_find_component(LbrElement& root, std::string_view name) {
  LbrElements& components = lbr_container_elem(lbr_library_elem(root), "devicesets").children;
  if (LbrElement* component = lbr_find_named_ci(components, "deviceset", name)) return *component;
  throw LbrError::refused(fill("no symbol {}", {name}));
}

std::vector<LbrPinmapEntry> lbr_existing_pinmap(const LbrElement& component) {
  std::vector<LbrPinmapEntry> pinmap;
  const LbrElements& devices = lbr_contents(component, "devices");
  for (const LbrElement& device : devices)
    if (pinmap.empty() && device.tag == "device") read_connects(device, pinmap);
  for (const LbrElement& device : devices)
    if (pinmap.empty() && device.tag == "device") read_pinmap_attributes(lbr_technologies(component, device), pinmap);
  return pinmap;
}

std::vector<LbrPinmapEntry> lbr_pinmap_for(const LbrElement& component, std::string_view footprint) {
  std::vector<LbrPinmapEntry> pinmap;
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (pinmap.empty() && lbr_attr_text(device.attributes, "package") == footprint) read_connects(device, pinmap);
  return pinmap.empty() ? lbr_existing_pinmap(component) : pinmap;
}

std::string lbr_pinmap_text(const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<std::string> items;
  for (const LbrPinmapEntry& entry : pinmap) items.push_back(fill("{}:{}.{}", {entry.pad, entry.gate, entry.pin}));
  return join(items, ";");
}

void lbr_collect_params(const LbrElement& element, Json& records) {
  for (const LbrElement* attribute : lbr_find_all_deep(element, "attribute")) {
    const std::string* name = lbr_attr(attribute->attributes, "name");
    if (name && *name == kPinmapAttribute) continue;
    records.push_back(Json::object({{"name", name ? Json(*name) : Json()},
                                    {"value", lbr_attr_text(attribute->attributes, "value")},
                                    {"hidden", lbr_attr_text(attribute->attributes, "display") == "off"}}));
  }
}

LbrGateSymbols lbr_deviceset_gate_symbols(const LbrElement& root, std::string_view name) {
  for (const LbrElement& component : lbr_contents(lbr_library_elem(root), "devicesets")) {
    const std::string* own = component.tag == "deviceset" ? lbr_attr(component.attributes, "name") : nullptr;
    if (!own || !ascii_iequals(*own, name)) continue;
    LbrGateSymbols found{*own, {}};
    for (const LbrElement& gate : lbr_contents(component, "gates"))
      if (const std::string* symbol = lbr_attr(gate.attributes, "symbol")) found.symbols.push_back(*symbol);
    return found;
  }
  throw LbrError::refused(fill("no symbol {}", {name}));
}

}  // namespace lbr
