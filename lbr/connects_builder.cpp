#include "lbr/connects_builder.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/error.h"
#include "lbr/pin_pads.h"
#include "lbr/upkeep.h"

namespace lbr {

namespace {

constexpr double kSamePlace = 0.01;  // mm

const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

/// Where pads lie. Of those with a hole, the hole counts.
std::map<std::string, LbrSmdLand> pad_places(const LbrElement& package) {
  std::map<std::string, LbrSmdLand> places;
  for (LbrSmdLand& land : lbr_smd_geometry(package.children)) places.emplace(land.name, std::move(land));
  for (const LbrElement& pad : lbr_children(package, "pad")) {
    const auto number = [&](std::string_view key) { return lbr_attr_f64(pad.attributes, key); };
    places.emplace(lbr_name(pad),
                   LbrSmdLand{lbr_name(pad), number("x"), number("y"), number("drill") / 2, number("drill") / 2});
  }
  return places;
}

LbrLikeness likeness(const LbrElement& one, const LbrElement& other) {
  const auto places = pad_places(one), others = pad_places(other);
  if (places.size() != others.size()) return LbrLikeness::none;
  LbrLikeness found = LbrLikeness::copy;
  for (const auto& [name, place] : places) {
    const auto twin = others.find(name);
    if (twin == others.end()) return LbrLikeness::none;
    if (std::hypot(place.x - twin->second.x, place.y - twin->second.y) <= kSamePlace) continue;
    if (!place.contains(twin->second.x, twin->second.y)) return LbrLikeness::none;
    found = LbrLikeness::variant;
  }
  return found;
}

using PinOfPad = std::map<std::string, std::pair<std::string, std::string>>;  // gate and pin

PinOfPad pins_by_pad(const LbrElement& device) {
  PinOfPad pins;
  for (const LbrPinmapEntry& entry : lbr_device_pinmap(device)) pins[entry.pad] = {entry.gate, entry.pin};
  return pins;
}

LbrError unknown_pads(const LbrElement& component, const LbrElement& package, const LbrElement& one,
                      const LbrElement& other) {
  const auto describe = [&](const LbrElement& device) {
    return fill("{}{} on {} has {}", {lbr_name(component), lbr_name(device), package_of(device),
                                      lbr_pinmap_text(lbr_device_pinmap(device))});
  };
  return LbrError::refused(
      fill("which pins {}'s pads belong to can't be told, since footprints of {} differ: {}, but {}. Pass pinmap, the "
           "right pad:gate.pin of each pin in that form",
           {lbr_name(package), lbr_name(component), describe(one), describe(other)}));
}

/// What all devices join, by number. They contradict each other when a pad that two footprints have is on different
/// pins, or on one of them on none. A pad that none of them has could be any pin's: the thermal pad is often ground.
std::vector<LbrPinmapEntry> common_pinmap(const LbrElement& library, const LbrElement& component,
                                          const LbrElement& package) {
  std::map<std::string, std::pair<PinOfPad::mapped_type, const LbrElement*>> known;  // the pin, and who says so
  std::vector<LbrPinmapEntry> pinmap;
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    PinOfPad pins = pins_by_pad(device);
    const LbrElement* own = lbr_find_named(lbr_contents(library, "packages"), "package", package_of(device));
    if (pins.empty() || !own) continue;
    for (const std::string& pad : lbr_pad_names(*own)) pins.try_emplace(pad);
    for (const auto& [pad, pin] : pins) {
      const auto [place, is_new] = known.try_emplace(pad, pin, &device);
      if (!is_new && place->second.first != pin) throw unknown_pads(component, package, *place->second.second, device);
      if (is_new && !pin.second.empty()) pinmap.push_back({pad, pin.first, pin.second});
    }
  }
  if (pinmap.empty()) return lbr_existing_pinmap(component);
  for (const std::string& pad : lbr_pad_names(package))
    if (std::ranges::none_of(known, [&](const auto& each) { return lbr_pad_base(each.first) == lbr_pad_base(pad); }))
      throw LbrError::refused(fill(
          "{} has a pad {}, which no footprint of {} has: pass pinmap, the right pad:gate.pin of each pin, such as {}",
          {lbr_name(package), pad, lbr_name(component), lbr_pinmap_text(pinmap)}));
  return pinmap;
}

LbrElement join_by_number(const LbrElement& component, const LbrElement& package,
                          const std::vector<LbrPinmapEntry>& pinmap) {
  std::vector<LbrPinPads> pins = lbr_join_pads(pinmap, package);
  if (pins.empty())
    throw LbrError::refused(
        fill("{} has no pin numbers to join to {}'s pads", {lbr_name(component), lbr_name(package)}));
  std::ranges::sort(pins, {}, [](const LbrPinPads& each) { return std::tie(each.gate, each.pin); });

  std::vector<std::string> missing;
  for (const LbrPinPads& each : pins)
    if (each.pads.empty()) missing.insert(missing.end(), each.numbers.begin(), each.numbers.end());
  if (!missing.empty()) throw LbrError::refused(fill("{} has no pad {}", {lbr_name(package), join(missing, ", ")}));
  return lbr_connects(pins);
}

/// The device's own, while the footprint has all of its pads: pads left free on purpose stay so.
LbrElement join_alike(const LbrElement& component, const LbrElement& package, const LbrElement& device) {
  const std::vector<std::string> pads = lbr_pad_names(package);
  const std::vector<LbrPinmapEntry> pinmap = lbr_device_pinmap(device);
  const bool has_all = std::ranges::all_of(
      pinmap, [&](const LbrPinmapEntry& entry) { return std::ranges::find(pads, entry.pad) != pads.end(); });
  return has_all && !pinmap.empty() ? *lbr_find_child(device.children, "connects")
                                    : join_by_number(component, package, pinmap);
}

/// The caller's map, which has to name every pin of the component and pads that there are.
std::vector<LbrPinmapEntry> read_given(const LbrElement& library, const LbrElement& component,
                                       const LbrElement& package, const std::string& text) {
  const std::vector<LbrPinmapEntry> pinmap = lbr_read_pinmap(text);
  const auto pins = lbr_component_pins(library, component);
  const std::vector<std::string> pads = lbr_pad_names(package);
  for (const LbrPinmapEntry& entry : pinmap) {
    if (std::ranges::find(pins, std::pair(entry.gate, entry.pin)) == pins.end())
      throw LbrError::refused(fill("pinmap: {} has no pin {}.{}", {lbr_name(component), entry.gate, entry.pin}));
    if (std::ranges::find(pads, entry.pad) == pads.end())
      throw LbrError::refused(fill("pinmap: {} has no pad {}", {lbr_name(package), entry.pad}));
  }
  for (const auto& [gate, pin] : pins)
    if (std::ranges::none_of(pinmap,
                             [&](const LbrPinmapEntry& entry) { return entry.gate == gate && entry.pin == pin; }))
      throw LbrError::refused(fill("pinmap: no pad for {}.{} (pad:gate.pin;...)", {gate, pin}));
  return pinmap;
}

}  // namespace

std::vector<const LbrElement*> lbr_devices_like(const LbrElement& library, const LbrElement& component,
                                                const LbrElement& package, LbrLikeness least) {
  std::vector<const LbrElement*> alike;
  LbrLikeness most = least;
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const bool is_on_it = package_of(device) == lbr_name(package);
    const LbrElement* own = lbr_find_named(lbr_contents(library, "packages"), "package", package_of(device));
    const LbrLikeness found = is_on_it ? LbrLikeness::itself : own ? likeness(*own, package) : LbrLikeness::none;
    if (found > most) alike.clear();
    most = std::max(most, found);
    if (found == most) alike.push_back(&device);
  }
  return alike;
}

LbrElement lbr_build_connects(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                              const std::optional<std::string>& pinmap) {
  if (pinmap) return join_by_number(component, package, read_given(library, component, package, *pinmap));
  const std::vector<const LbrElement*> alike = lbr_devices_like(library, component, package);
  if (alike.empty()) return join_by_number(component, package, common_pinmap(library, component, package));
  for (const LbrElement* device : alike)
    if (pins_by_pad(*device) != pins_by_pad(*alike.front()))
      throw unknown_pads(component, package, *alike.front(), *device);
  return join_alike(component, package, *alike.front());
}

}  // namespace lbr
