/*
 * Reads and changes components in the element tree of a library: footprints, pins, parameters and
 * symbols. A pin map comes from the `connects` of a device, or else from an attribute whose text
 * `lbr_pinmap_text` writes and `lbr_read_pinmap` takes apart. These two share one table of escapes
 * and must change together. Functions that return a reference to an element give access to the
 * tree itself, so changes through it reach the library.
 */
#include "lbr/component.h"

#include <algorithm>
#include <ranges>

#include "core/base/text.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

void read_pinmap_attributes(const LbrElement& technologies, std::vector<LbrPinmapEntry>& pinmap) {
  for (const LbrElement* attribute : lbr_find_all_deep(technologies, "attribute"))
    if (lbr_name(*attribute) == kPinmapAttribute)
      for (LbrPinmapEntry& entry : lbr_read_pinmap(lbr_attr_text(attribute->attributes, "value")))
        pinmap.push_back(std::move(entry));
}

/// With "%" first: it stands in what the others become.
constexpr std::pair<std::string_view, std::string_view> kWrittenCharacters[] = {
    {"%", "%25"}, {";", "%3B"}, {":", "%3A"}, {".", "%2E"}};

/// `separators` would end the name too early.
std::string written_name(std::string name, std::string_view separators) {
  // For the pin "A;B%" the percent sign goes first, giving "A;B%25" and then "A%3BB%25". The other
  // way round, the % of "%3B" would be escaped again.
  for (const auto& [character, written] : kWrittenCharacters)
    if (contains(separators, character)) name = replace_all(name, character, written);
  return name;
}

}  // namespace

LbrElement& lbr_find_component(LbrElement& root, std::string_view name) {
  LbrElements& components = lbr_container_elem(lbr_library_elem(root), "devicesets").children;
  if (LbrElement* component = lbr_find_named_ci(components, "deviceset", name)) return *component;
  throw LbrError::refused(fill("no symbol {}", {name}));
}

void lbr_set_description(LbrElement& component, const std::string& description) {
  // Removes each description there is, so exactly one remains, as the first child.
  std::erase_if(component.children, [](const LbrElement& child) { return child.tag == "description"; });
  component.children.emplace_front(lbr_element_new("description")).text = description;
}

// In the order of the devices; those without a footprint add nothing.
std::vector<std::string> lbr_footprints_of(const LbrElement& component) {
  std::vector<std::string> names;
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (const std::string& name = lbr_attr_text(device.attributes, "package");
        !name.empty() && std::ranges::find(names, name) == names.end())
      names.push_back(name);
  return names;
}

std::vector<LbrPinmapEntry> lbr_device_pinmap(const LbrElement& device) {
  const LbrElement* connects = lbr_find_child(device.children, "connects");
  return connects ? lbr_connects_pinmap(*connects) : std::vector<LbrPinmapEntry>();
}

std::vector<LbrPinmapEntry> lbr_connects_pinmap(const LbrElement& connects) {
  std::vector<LbrPinmapEntry> pinmap;
  for (const LbrElement& connect : lbr_children(connects, "connect")) {
    // One `pad` attribute may name several pads: "4 9" gives two entries with the same gate and
    // pin. Doubled spaces leave empty pieces, which are skipped.
    for (const std::string& pad : split(lbr_attr_text(connect.attributes, "pad"), " "))
      if (!pad.empty())
        pinmap.push_back({pad, lbr_attr_text(connect.attributes, "gate"), lbr_attr_text(connect.attributes, "pin")});
  }
  return pinmap;
}

std::vector<LbrPinmapEntry> lbr_existing_pinmap(const LbrElement& component) {
  std::vector<LbrPinmapEntry> pinmap;
  const LbrElements& devices = lbr_contents(component, "devices");
  // The test for an empty map makes the first device with entries win; the `connects` of those
  // after it are not read.
  for (const LbrElement& device : devices)
    if (pinmap.empty() && device.tag == "device") pinmap = lbr_device_pinmap(device);
  // Attributes are read only if no device joins a pad, and again the first device that gives
  // entries wins.
  for (const LbrElement& device : devices)
    if (pinmap.empty() && device.tag == "device") read_pinmap_attributes(lbr_technologies(component, device), pinmap);
  return pinmap;
}

std::string lbr_pinmap_text(const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<std::string> items;
  // Each part escapes what would end it when read: the pad ends at the first colon, the gate at
  // the first point, the pin at the semicolon. An empty gate keeps its point, so pad 1 with pin
  // A.B is written "1:.A.B" and read back whole.
  for (const LbrPinmapEntry& entry : pinmap)
    items.push_back(fill(
        "{}:{}.{}", {written_name(entry.pad, "%;:"), written_name(entry.gate, "%;."), written_name(entry.pin, "%;")}));
  return join(items, ";");
}

std::vector<LbrPinmapEntry> lbr_read_pinmap(std::string_view text) {
  std::vector<LbrPinmapEntry> pinmap;
  // Splitting comes before decoding, so an escaped separator inside a name can't split it.
  for (const std::string& item : split(text, ";")) {
    const std::size_t colon = item.find(':');
    if (colon == std::string::npos) continue;
    const std::string_view all = item, joined = all.substr(colon + 1);
    const std::size_t point = joined.find('.');
    const bool has_gate = point != std::string_view::npos;
    // "8:P.V+" gives gate P and pin V+, "8:V+" an empty gate and pin V+.
    pinmap.push_back({lbr_pinmap_name(all.substr(0, colon)), has_gate ? lbr_pinmap_name(joined.substr(0, point)) : "",
                      lbr_pinmap_name(has_gate ? joined.substr(point + 1) : joined)});
  }
  return pinmap;
}

std::string lbr_pinmap_name(std::string_view written) {
  std::string name(written);
  // Undoes the escapes in reverse, the percent sign last: "%253B" becomes "%3B", the name as it
  // was, and not a semicolon.
  for (const auto& [character, code] : std::views::reverse(kWrittenCharacters))
    name = replace_all(name, code, character);
  return name;
}

bool lbr_comes_on_request(const LbrElement& gate) { return lbr_attr_text(gate.attributes, "addlevel") == "request"; }

std::vector<std::pair<std::string, std::string>> lbr_component_pins(const LbrElement& library,
                                                                    const LbrElement& component) {
  std::vector<std::pair<std::string, std::string>> pins;
  // A gate whose symbol the library lacks adds no pins.
  for (const LbrElement& gate : lbr_contents(component, "gates"))
    if (const LbrElement* symbol =
            lbr_find_named(lbr_contents(library, "symbols"), "symbol", lbr_attr_text(gate.attributes, "symbol")))
      for (const LbrElement& pin : lbr_children(*symbol, "pin")) pins.emplace_back(lbr_name(gate), lbr_name(pin));
  return pins;
}

void lbr_collect_params(const LbrElement& element, Json& records) {
  for (const LbrElement* attribute : lbr_find_all_deep(element, "attribute")) {
    const std::string* name = lbr_attr(attribute->attributes, "name");
    if (name && *name == kPinmapAttribute) continue;
    // An attribute without a name is still recorded, with an empty Json as its name.
    records.push_back(Json::object({{"name", name ? Json(*name) : Json()},
                                    {"value", lbr_attr_text(attribute->attributes, "value")},
                                    {"hidden", lbr_attr_text(attribute->attributes, "display") == "off"}}));
  }
}

LbrGateSymbols lbr_deviceset_gate_symbols(const LbrElement& root, std::string_view name) {
  const LbrElement* component =
      lbr_find_named_ci(lbr_contents(lbr_library_elem(root), "devicesets"), "deviceset", name);
  if (!component) throw LbrError::refused(fill("no symbol {}", {name}));
  // Takes the stored spelling, which `lbr_own_symbol` compares exactly.
  LbrGateSymbols found{lbr_name(*component), {}};
  for (const LbrElement& gate : lbr_contents(*component, "gates"))
    if (const std::string* symbol = lbr_attr(gate.attributes, "symbol")) found.symbols.push_back(*symbol);
  return found;
}

// `component` must be the stored name and `symbol` one that the library has. The gates of the
// other components are looked through first, since one foreign gate is enough to need a copy.
LbrElement& lbr_own_symbol(LbrElement& root, const std::string& component, const std::string& symbol) {
  LbrElement& library = lbr_library_elem(root);
  std::vector<LbrElement*> own_gates;
  bool is_shared = false;
  for (LbrElement& each : lbr_container_elem(library, "devicesets").children) {
    LbrElement* gates = lbr_find_child(each.children, "gates");
    if (!gates) continue;
    for (LbrElement& gate : gates->children) {
      if (lbr_attr_text(gate.attributes, "symbol") != symbol) continue;
      if (lbr_name(each) == component)
        own_gates.push_back(&gate);
      else
        is_shared = true;
    }
  }
  LbrElements& symbols = lbr_container_elem(library, "symbols").children;
  LbrElement& drawn = *lbr_find_named(symbols, "symbol", symbol);
  if (!is_shared) return drawn;
  LbrElement copy = lbr_local_copy(drawn, lbr_free_name(symbols, "symbol", component));
  // The component's gates that drew the symbol move to the copy, so the other components keep
  // theirs unchanged.
  for (LbrElement* gate : own_gates) lbr_element_set(*gate, "symbol", lbr_name(copy));
  return symbols.emplace_back(std::move(copy));
}

}  // namespace lbr
