#include "lbr/connects_builder.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <set>
#include <tuple>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/drawing.h"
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

std::map<std::string, LbrPoint> pad_places(const LbrElement& package) {
  std::map<std::string, LbrPoint> places;
  for (const char* tag : {"smd", "pad"})
    for (const LbrElement& pad : lbr_children(package, tag))
      places.emplace(lbr_name(pad), LbrPoint{lbr_attr_f64(pad.attributes, "x"), lbr_attr_f64(pad.attributes, "y")});
  return places;
}

double distance(LbrPoint a, LbrPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }

bool is_copy(const LbrElement& one, const LbrElement& other) {
  return std::ranges::equal(pad_places(one), pad_places(other), [](const auto& a, const auto& b) {
    return a.first == b.first && distance(a.second, b.second) <= kSamePlace;
  });
}

/// Ordered by pads, so that equal maps give equal texts.
std::string map_text(const LbrElement& connects) {
  std::vector<LbrPinmapEntry> pinmap = lbr_connects_pinmap(connects);
  std::ranges::sort(pinmap, {}, [](const LbrPinmapEntry& each) { return std::tie(each.pad, each.gate, each.pin); });
  return lbr_pinmap_text(pinmap);
}

std::string device_text(const LbrElement& component, const LbrElement& device) {
  return fill("{}{} on {}", {lbr_name(component), lbr_name(device), package_of(device)});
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

bool is_named(const std::string& pin) { return lbr_pad_base(pin).find_first_not_of("0123456789") != std::string::npos; }

/// Gives a connector's pins the second row of its pads, as 1B beside 1: each pin's nearest free pad, if it lies the
/// same way from all of them. Of one or two pins that proves nothing: the other pad of a chip antenna and two of a
/// crystal's or a switch's are on no pin.
void join_second_row(const LbrElement& package, std::vector<LbrPinPads>& pins) {
  std::map<std::string, LbrPoint> free = pad_places(package);
  std::vector<LbrPoint> first_row;
  for (const LbrPinPads& each : pins) {
    if (each.pads.size() != 1 || is_named(each.pin)) return;
    first_row.push_back(free.extract(each.pads.front()).mapped());
  }
  if (free.size() != pins.size() || pins.size() < 3) return;
  std::vector<std::string> second_row;
  LbrPoint way;  // from the first pad to the one behind it
  for (const LbrPoint place : first_row) {
    const auto nearest =
        std::ranges::min_element(free, {}, [&](const auto& pad) { return distance(pad.second, place); });
    const LbrPoint own_way{nearest->second.x - place.x, nearest->second.y - place.y};
    if (second_row.empty()) way = own_way;
    if (distance(own_way, way) > kSamePlace) return;
    second_row.push_back(nearest->first);
  }
  for (std::size_t pin = 0; pin < pins.size(); ++pin) pins[pin].pads.push_back(second_row[pin]);
}

std::vector<LbrPinPads> pads_by_number(const LbrElement& package, const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<LbrPinPads> pins = lbr_join_pads(pinmap, package);
  std::ranges::sort(pins, {}, [](const LbrPinPads& each) { return std::tie(each.gate, each.pin); });

  std::vector<std::string> missing;
  for (const LbrPinPads& each : pins)
    if (each.pads.empty()) missing.insert(missing.end(), each.numbers.begin(), each.numbers.end());
  if (!missing.empty()) throw LbrError::refused(fill("{} has no pad {}", {lbr_name(package), join(missing, ", ")}));
  return pins;
}

LbrElement join_by_number(const LbrElement& package, const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<LbrPinPads> pins = pads_by_number(package, pinmap);
  join_second_row(package, pins);
  return lbr_connects(pins);
}

/// Adds how these numbers would join the footprint, unless it lacks such pads.
void add_by_number(const LbrElement& package, const std::vector<LbrPinmapEntry>& pinmap, const std::string& as,
                   std::vector<LbrJoining>& joinings) {
  if (pinmap.empty()) return;
  try {
    joinings.push_back({join_by_number(package, pinmap), as});
  } catch (const LbrError&) {  // it lacks one
  }
}

/// Adds how other components with the same pins are joined to it.
void add_others(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                std::vector<LbrJoining>& joinings) {
  const std::map<std::string, Pin> own = pins_by_name(library, component);
  for (const LbrElement& other : lbr_contents(library, "devicesets")) {
    const std::map<std::string, Pin> theirs = pins_by_name(library, other);
    if (&other == &component || !std::ranges::equal(std::views::keys(own), std::views::keys(theirs))) continue;
    std::map<Pin, Pin> translated;
    for (const auto& [name, pin] : theirs) translated[pin] = own.at(name);
    for (const LbrElement& device : lbr_contents(other, "devices")) {
      if (package_of(device) != lbr_name(package)) continue;
      std::vector<LbrPinmapEntry> pinmap = lbr_device_pinmap(device);
      for (LbrPinmapEntry& entry : pinmap) std::tie(entry.gate, entry.pin) = translated[{entry.gate, entry.pin}];
      add_by_number(package, pinmap, device_text(other, device), joinings);
    }
  }
}

std::size_t count_open_pads(const LbrElement& package, const std::vector<LbrPinmapEntry>& pinmap) {
  const std::size_t pads = lbr_pad_names(package).size();
  return pads - std::min(pads, pinmap.size());
}

/// Whether equal numbers often mean other pins on another footprint: those of transistors and regulators, and of chips
/// that have further pads there.
bool is_often_renumbered(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                         const LbrElement& connects) {
  std::size_t most_open = 0;
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (const LbrElement* own = footprint_of(library, device))
      most_open = std::max(most_open, count_open_pads(*own, lbr_device_pinmap(device)));
  return lbr_component_pins(library, component).size() == 3 ||
         count_open_pads(package, lbr_connects_pinmap(connects)) >= most_open + 2;
}

bool has_named_pins(const LbrElement& library, const LbrElement& component) {
  return std::ranges::any_of(lbr_component_pins(library, component),
                             [](const Pin& pin) { return is_named(pin.second); });
}

/// How the component is joined on copies of the footprint that it has.
std::vector<LbrJoining> joinings_on_copies(const LbrElement& library, const LbrElement& component,
                                           const LbrElement& package) {
  std::vector<LbrJoining> joinings;
  for (const LbrElement* copy : lbr_devices_on_copies(library, component, package))
    if (!lbr_device_pinmap(*copy).empty())
      joinings.push_back({*lbr_find_child(copy->children, "connects"), device_text(component, *copy)});
  return joinings;
}

/// Whether two connects are of the same pin.
bool is_same_pin(const LbrElement& connect, const LbrElement& other) {
  return lbr_attr_text(connect.attributes, "gate") == lbr_attr_text(other.attributes, "gate") &&
         lbr_attr_text(connect.attributes, "pin") == lbr_attr_text(other.attributes, "pin");
}

/// For a diode by its own numbers: that another one has the pads the other way round. Datasheets of diodes show a band
/// and no numbers, so the machine would place one of them reversed. Empty without such a one.
std::string reversed_beside(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                            const LbrElement& connects) {
  if (lbr_component_pins(library, component).size() != 2 || !has_named_pins(library, component)) return {};
  std::vector<LbrJoining> joinings;
  add_others(library, component, package, joinings);
  const auto other = std::ranges::find_if(
      joinings, [&](const LbrJoining& each) { return map_text(each.connects) != map_text(connects); });
  if (other == joinings.end()) return {};
  return fill(
      "{} has {}. If the footprint shows a mark, one of both is soldered the wrong way round: pinmap changes it.",
      {other->as, map_text(other->connects)});
}

LbrError unknown_joining(const LbrElement& component, const LbrElement& package,
                         const std::map<std::string, std::string>& maps) {
  std::vector<std::string> likely;
  for (const auto& [map, device] : maps) likely.push_back(fill("{} (as {})", {map, device}));
  return LbrError::refused(fill(
      "{} may number the pins otherwise than {}'s other footprints. Pass pinmap, the pad:gate.pin of each pin from "
      "the datasheet: {}, or another",
      {lbr_name(package), lbr_name(component), join(likely, ", ")}));
}

/// The pin that an item means. Its gate may be left out where no other one has a pin of that name.
Pin pin_meant(const std::vector<Pin>& pins, const LbrPinmapEntry& entry, const std::string& component) {
  if (const Pin whole(entry.gate, entry.pin); std::ranges::find(pins, whole) != pins.end()) return whole;
  const std::string name = entry.gate.empty() ? entry.pin : fill("{}.{}", {entry.gate, entry.pin});
  const auto count = std::ranges::count(pins, name, &Pin::second);
  if (count == 0) throw LbrError::refused(fill("pinmap: {} has no pin {}", {component, name}));
  const Pin& first = *std::ranges::find(pins, name, &Pin::second);
  if (count == 1) return first;
  throw LbrError::refused(
      fill("pinmap: several gates of {} have a pin {}: write {}.{} or another", {component, name, first.first, name}));
}

/// The caller's map, which has to name every pin of the component and pads that there are.
std::vector<LbrPinmapEntry> read_given(const LbrElement& library, const LbrElement& component,
                                       const LbrElement& package, const std::string& text) {
  std::vector<LbrPinmapEntry> pinmap = lbr_read_pinmap(text);
  const std::vector<Pin> pins = lbr_component_pins(library, component);
  const std::set<std::string> pads = pad_set(package);
  for (LbrPinmapEntry& entry : pinmap) {
    std::tie(entry.gate, entry.pin) = pin_meant(pins, entry, lbr_name(component));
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
    return {lbr_connects(pads_by_number(without_free_pads(package, device, given), given)), "pinmap"};
  }
  const std::vector<LbrPinmapEntry> numbers = lbr_existing_pinmap(component);
  if (numbers.empty())
    throw LbrError::refused(
        fill("{} has no pin numbers to join to {}'s pads", {lbr_name(component), lbr_name(package)}));

  const LbrElements& devices = lbr_contents(component, "devices");
  const auto first = std::ranges::find_if(devices, [](const auto& each) { return !lbr_device_pinmap(each).empty(); });
  if (first == devices.end()) {
    LbrElement connects = join_by_number(package, numbers);
    std::string doubt = reversed_beside(library, component, package, connects);
    return {std::move(connects), "the pin numbers", std::move(doubt)};
  }

  // The first of them is taken, unless another says otherwise.
  std::vector<LbrJoining> joinings = joinings_on_copies(library, component, package);
  const bool may_differ = joinings.empty() && has_named_pins(library, component);
  if (joinings.empty()) joinings.push_back({join_by_number(package, numbers), device_text(component, *first)});
  if (may_differ)
    for (const LbrElement& each : devices)
      add_by_number(package, lbr_device_pinmap(each), device_text(component, each), joinings);
  add_others(library, component, package, joinings);

  std::map<std::string, std::string> maps;  // and whose they are
  for (const LbrJoining& each : joinings) maps.emplace(map_text(each.connects), each.as);
  if (maps.size() > 1 || (may_differ && is_often_renumbered(library, component, package, joinings.front().connects)))
    throw unknown_joining(component, package, maps);
  return joinings.front();
}

Json lbr_put_on_footprint(LbrElement& device, const LbrElement& package, LbrJoining joining) {
  const std::string pinmap = lbr_pinmap_text(lbr_connects_pinmap(joining.connects));
  // `route` says whether one of a pin's pads is enough for a track. That stays as it was.
  for (LbrElement& connect : joining.connects.children)
    for (const LbrElement& old : lbr_contents(device, "connects")) {
      const std::string* route = lbr_attr(old.attributes, "route");
      if (route && is_same_pin(old, connect)) lbr_element_set(connect, "route", *route);
    }
  lbr_element_set(device, "package", lbr_name(package));
  device.children.remove_if([](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(joining.connects));
  Json told = Json::object({{"footprint", lbr_name(package)}, {"pinmap", pinmap}, {"as", joining.as}});
  if (!joining.doubt.empty()) told.set("warning", joining.doubt);
  lbr_tell_open_pads(told, package, device);
  return told;
}

}  // namespace lbr
