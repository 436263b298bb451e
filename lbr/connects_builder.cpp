#include "lbr/connects_builder.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "core/base/choice.h"
#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/error.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

constexpr double kSamePlace = 0.01;  // mm

const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

/// The library's own; null when it lacks it.
const LbrElement* footprint_of(const LbrElement& library, const LbrElement& device) {
  return lbr_find_named(lbr_contents(library, "packages"), "package", package_of(device));
}

std::set<std::string> pad_set(const LbrElement& package) {
  const std::vector<std::string> names = lbr_pad_names(package);
  return {names.begin(), names.end()};
}

/// Those with pads of the same names, wherever they lie.
std::vector<const LbrElement*> devices_with_the_same_pads(const LbrElement& library, const LbrElement& component,
                                                          const LbrElement& package) {
  std::vector<const LbrElement*> devices;
  const std::set<std::string> pads = pad_set(package);
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (const LbrElement* own = footprint_of(library, device); own && pad_set(*own) == pads) devices.push_back(&device);
  return devices;
}

bool is_copy(const LbrElement& one, const LbrElement& other) {
  const auto places = [](const LbrElement& package) {
    std::map<std::string, std::pair<double, double>> found;
    for (const char* tag : {"smd", "pad"})
      for (const LbrElement& pad : lbr_children(package, tag))
        found.emplace(lbr_name(pad), std::pair(lbr_attr_f64(pad.attributes, "x"), lbr_attr_f64(pad.attributes, "y")));
    return found;
  };
  return std::ranges::equal(places(one), places(other), [](const auto& a, const auto& b) {
    return a.first == b.first &&
           std::hypot(a.second.first - b.second.first, a.second.second - b.second.second) <= kSamePlace;
  });
}

std::vector<LbrPinmapEntry> sorted(std::vector<LbrPinmapEntry> pinmap) {
  std::ranges::sort(pinmap, {}, [](const LbrPinmapEntry& each) { return std::tie(each.pad, each.gate, each.pin); });
  return pinmap;
}

/// A device that tells which pins the pads belong to.
struct Witness {
  std::string name;     // "BSS138-SOT on SOT23"
  LbrElement connects;  // with the gates and pins of the component that asks

  std::vector<LbrPinmapEntry> pinmap() const { return sorted(lbr_connects_pinmap(connects)); }
};

std::string device_text(const LbrElement& component, const LbrElement& device) {
  return fill("{}{} on {}", {lbr_name(component), lbr_name(device), package_of(device)});
}

Witness own_witness(const LbrElement& component, const LbrElement& device) {
  const LbrElement* connects = lbr_find_child(device.children, "connects");
  return {device_text(component, device), connects ? *connects : lbr_element_new("connects")};
}

using Pin = std::pair<std::string, std::string>;  // gate and name

/// By their names alone, unless two gates have a pin of the same name.
std::map<std::string, Pin> pins_by_name(const LbrElement& library, const LbrElement& component) {
  const std::vector<Pin> pins = lbr_component_pins(library, component);
  std::map<std::string, Pin> named;
  for (const Pin& pin : pins) named.emplace(pin.second, pin);
  if (named.size() == pins.size()) return named;
  named.clear();
  for (const Pin& pin : pins) named.emplace(pin.first + "." + pin.second, pin);
  return named;
}

/// How other components with the same pins use the footprint.
std::vector<Witness> other_users(const LbrElement& library, const LbrElement& component, const LbrElement& package) {
  std::vector<Witness> witnesses;
  const std::map<std::string, Pin> own = pins_by_name(library, component);
  for (const LbrElement& other : lbr_contents(library, "devicesets"))
    for (const LbrElement& device : lbr_contents(other, "devices")) {
      if (&other == &component || package_of(device) != lbr_name(package)) continue;
      const std::map<std::string, Pin> theirs = pins_by_name(library, other);
      if (!std::ranges::equal(own, theirs, {}, &std::pair<const std::string, Pin>::first,
                              &std::pair<const std::string, Pin>::first))
        break;
      std::map<Pin, Pin> translated;
      for (const auto& [name, pin] : theirs) translated[pin] = own.at(name);
      Witness witness = own_witness(other, device);
      for (LbrElement& connect : witness.connects.children) {
        const auto& [gate, pin] =
            translated[{lbr_attr_text(connect.attributes, "gate"), lbr_attr_text(connect.attributes, "pin")}];
        lbr_element_set(connect, "gate", gate);
        lbr_element_set(connect, "pin", pin);
      }
      witnesses.push_back(std::move(witness));
    }
  return witnesses;
}

/// One that leaves a pin without a pad is no example to follow.
bool joins_all_pins(const LbrElement& library, const LbrElement& component, const Witness& witness) {
  std::set<Pin> joined;
  for (const LbrPinmapEntry& entry : witness.pinmap()) joined.emplace(entry.gate, entry.pin);
  const std::vector<Pin> pins = lbr_component_pins(library, component);
  return pins.empty() ? !joined.empty() : joined == std::set<Pin>(pins.begin(), pins.end());
}

/// The one answer that all give. Throws Ambiguous when they differ.
const Witness& agreed(const LbrElement& component, const LbrElement& package, const std::vector<Witness>& witnesses) {
  std::vector<const Witness*> different;
  for (const Witness& witness : witnesses)
    if (std::ranges::none_of(different, [&](const Witness* other) { return other->pinmap() == witness.pinmap(); }))
      different.push_back(&witness);
  return **the_one(
      "pinmap", fill("{} on {}", {lbr_name(component), lbr_name(package)}), different,
      [](const Witness* each) {
        return Json::object({{"pinmap", lbr_pinmap_text(each->pinmap())}, {"as", each->name}});
      },
      "Pass pinmap, the right one of these or another, from the datasheet.");
}

/// With the maps that equal numbers would give: the caller, who has the datasheet, may find one right.
LbrError unknown_joining(const LbrElement& component, const LbrElement& package) {
  const std::set<std::string> pads = pad_set(package);
  std::map<std::string, std::string> maps;  // and whose they are
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const std::vector<LbrPinmapEntry> pinmap = sorted(lbr_device_pinmap(device));
    if (!pinmap.empty() && std::ranges::all_of(pinmap, [&](const auto& entry) { return pads.contains(entry.pad); }))
      maps.emplace(lbr_pinmap_text(pinmap), device_text(component, device));
  }
  std::vector<std::string> proposals;
  for (const auto& [map, name] : maps) proposals.push_back(fill("{} (as {})", {map, name}));
  return LbrError::refused(
      fill("which pins {}'s pads belong to isn't known: they don't lie like those of {}'s other footprints, so equal "
           "numbers prove nothing. Pass pinmap, the right pad:gate.pin of each pin{}",
           {lbr_name(package), lbr_name(component),
            proposals.empty() ? "" : "; with the same numbers it would be " + join(proposals, " or ")}));
}

LbrElement join_by_number(const LbrElement& component, const LbrElement& package,
                          const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<LbrPinPads> pins = lbr_join_pads(pinmap, package);
  std::ranges::sort(pins, {}, [](const LbrPinPads& each) { return std::tie(each.gate, each.pin); });

  std::vector<std::string> missing;
  for (const LbrPinPads& each : pins)
    if (each.pads.empty()) missing.insert(missing.end(), each.numbers.begin(), each.numbers.end());
  if (!missing.empty())
    throw LbrError::refused(
        fill("{} has no pad {} for {}", {lbr_name(package), join(missing, ", "), lbr_name(component)}));
  return lbr_connects(pins);
}

/// The caller's map, which has to name every pin of the component and pads that there are.
std::vector<LbrPinmapEntry> read_given(const LbrElement& library, const LbrElement& component,
                                       const LbrElement& package, const std::string& text) {
  const std::vector<LbrPinmapEntry> pinmap = lbr_read_pinmap(text);
  const std::vector<Pin> pins = lbr_component_pins(library, component);
  const std::set<std::string> pads = pad_set(package);
  for (const LbrPinmapEntry& entry : pinmap) {
    if (std::ranges::find(pins, Pin(entry.gate, entry.pin)) == pins.end())
      throw LbrError::refused(fill("pinmap: {} has no pin {}.{}", {lbr_name(component), entry.gate, entry.pin}));
    if (!pads.contains(entry.pad))
      throw LbrError::refused(fill("pinmap: {} has no pad {}", {lbr_name(package), entry.pad}));
  }
  for (const auto& [gate, pin] : pins)
    if (std::ranges::none_of(pinmap,
                             [&](const LbrPinmapEntry& entry) { return entry.gate == gate && entry.pin == pin; }))
      throw LbrError::refused(fill("pinmap: no pad for {}.{} (pad:gate.pin;...)", {gate, pin}));
  return pinmap;
}

/// The package without the pads that neither the map nor the device joins.
LbrElement without_free_pads(LbrElement package, const LbrElement* device, const std::vector<LbrPinmapEntry>& given) {
  const std::vector<LbrPinmapEntry> now = device ? lbr_device_pinmap(*device) : std::vector<LbrPinmapEntry>();
  const auto joins = [](const std::vector<LbrPinmapEntry>& pinmap, const LbrElement& pad) {
    return std::ranges::find(pinmap, lbr_name(pad), &LbrPinmapEntry::pad) != pinmap.end();
  };
  if (!now.empty())
    package.children.remove_if([&](const LbrElement& pad) { return !joins(now, pad) && !joins(given, pad); });
  return package;
}

}  // namespace

std::vector<const LbrElement*> lbr_devices_on_copies(const LbrElement& library, const LbrElement& component,
                                                     const LbrElement& package) {
  std::vector<const LbrElement*> devices;
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (const LbrElement* own = footprint_of(library, device); own && is_copy(*own, package))
      devices.push_back(&device);
  return devices;
}

LbrJoining lbr_join_footprint(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                              const std::optional<std::string>& pinmap, const LbrElement* device) {
  if (pinmap) {
    const std::vector<LbrPinmapEntry> given = read_given(library, component, package, *pinmap);
    return {join_by_number(component, without_free_pads(package, device, given), given), "pinmap"};
  }
  const bool has_joined_device = lbr_find_deep(component, "connect") != nullptr;
  if (const std::vector<LbrPinmapEntry> numbers = lbr_existing_pinmap(component);
      !has_joined_device && !numbers.empty())
    return {join_by_number(component, package, numbers), "the pin numbers"};

  std::vector<Witness> witnesses = other_users(library, component, package);
  const bool is_used_alike = !witnesses.empty();
  for (const LbrElement* copy : lbr_devices_on_copies(library, component, package))
    witnesses.push_back(own_witness(component, *copy));
  std::erase_if(witnesses, [&](const Witness& witness) { return !joins_all_pins(library, component, witness); });
  if (witnesses.empty()) {
    if (has_joined_device) throw unknown_joining(component, package);
    throw LbrError::refused(
        fill("{} has no pin numbers to join to {}'s pads", {lbr_name(component), lbr_name(package)}));
  }
  // A component whose footprints number their pins differently may do so on a copy, too.
  if (!is_used_alike)
    for (const LbrElement* alike : devices_with_the_same_pads(library, component, package))
      if (lbr_find_deep(*alike, "connect")) witnesses.push_back(own_witness(component, *alike));
  const Witness& witness = agreed(component, package, witnesses);
  return {witness.connects, witness.name};
}

Json lbr_put_on_footprint(LbrElement& device, const LbrElement& package, LbrJoining joining) {
  const std::string pinmap = lbr_pinmap_text(lbr_connects_pinmap(joining.connects));
  for (LbrElement& connect : joining.connects.children)  // whether one of several pads is enough stays as it was
    for (const LbrElement& old : lbr_contents(device, "connects"))
      if (const std::string* route = lbr_attr(old.attributes, "route");
          route && lbr_attr_text(old.attributes, "gate") == lbr_attr_text(connect.attributes, "gate") &&
          lbr_attr_text(old.attributes, "pin") == lbr_attr_text(connect.attributes, "pin"))
        lbr_element_set(connect, "route", *route);
  lbr_element_set(device, "package", lbr_name(package));
  device.children.remove_if([](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(joining.connects));
  Json told = Json::object({{"footprint", lbr_name(package)}, {"pinmap", pinmap}, {"as", joining.as}});
  lbr_tell_open_pads(told, package, device);
  return told;
}

}  // namespace lbr
