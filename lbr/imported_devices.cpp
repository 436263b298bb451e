/*
 * Carries the devices of a component over to a newly imported symbol and its pin numbers.
 * `lbr_imported_devices` copies the old devices, works out which numbering the import corrects,
 * and then takes the devices that have a footprint through `update_device`, which joins them anew,
 * leaves them or refuses. `lbr_join_pins` does the joining for old and new devices alike. The
 * numbering has to be worked out before the first device is changed, since it is read from the
 * same pin maps that the update rewrites.
 */
#include "lbr/imported_devices.h"

#include <algorithm>
#include <optional>

#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

using Pinmap = std::vector<LbrPinmapEntry>;

// An empty name stands for a device that has no footprint yet; the callers test for that.
const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

/// Whether each pad of a device is on the pin that has its number in `numbers`.
bool is_numbered_like(const Pinmap& device, const Pinmap& numbers) {
  const auto is_same = [&](const LbrPinmapEntry& entry) {
    // A pad that `numbers` lists by its full name is judged by that entry alone; the base name is
    // tried only for pads that it doesn't list. With B4 on GND in `numbers`, a device's B4@1 on
    // GND is therefore a match.
    if (std::ranges::find(numbers, entry.pad, &LbrPinmapEntry::pad) != numbers.end())
      return std::ranges::find(numbers, entry) != numbers.end();
    const LbrPinmapEntry by_number{lbr_pad_base(entry.pad), entry.gate, entry.pin};
    return std::ranges::find(numbers, by_number) != numbers.end();
  };
  // The test goes one way: `numbers` may have pads that the device lacks. A device without
  // connections is like nothing, which `all_of` alone would answer with true.
  return !device.empty() && std::ranges::all_of(device, is_same);
}

// Compares gates and pins without their pads. As these are sets, a pin on pads 3 and 7 counts
// once.
bool has_same_pins(const Pinmap& one, const Pinmap& other) {
  const auto pins = [](const Pinmap& pinmap) {
    std::set<std::pair<std::string, std::string>> found;
    for (const LbrPinmapEntry& entry : pinmap) found.emplace(entry.gate, entry.pin);
    return found;
  };
  return pins(one) == pins(other);
}

/// The numbers that the import corrects: those of the footprint that it is for. Nothing when the component doesn't
/// have that yet.
std::optional<Pinmap> corrected_numbers(const LbrElement& devices, const LbrImportedPins& imported) {
  // The pin maps that may tell the old numbering: of the named footprint, or of all footprints
  // when the import names none. Devices without connections tell nothing and are left out.
  std::vector<Pinmap> meant;
  for (const LbrElement& device : devices.children)
    if (!package_of(device).empty() && (!imported.package || package_of(device) == lbr_name(*imported.package)))
      if (Pinmap pinmap = lbr_device_pinmap(device); !pinmap.empty()) meant.push_back(std::move(pinmap));
  if (meant.empty()) return std::nullopt;
  // One footprint that already has the import's numbers settles it: there is nothing to correct,
  // and footprints numbered otherwise are so on purpose.
  if (std::ranges::any_of(meant, [&](const Pinmap& each) { return is_numbered_like(each, imported.pinmap); }))
    return imported.pinmap;
  // When they agree among themselves, theirs is the numbering being corrected. If both have pin A
  // on pad 1 and the import has it on pad 2, the result is the old map, and the devices that match
  // it get moved.
  if (std::ranges::all_of(meant, [&](const Pinmap& each) { return is_numbered_like(each, meant.front()); }))
    return meant.front();
  throw LbrError::refused(
      "the component's footprints number their pins differently, and none as the import does: name the footprint that "
      "the pin numbers are for, or import under another name");
}

/// Brings a device with a footprint up to the imported pins.
void update_device(const LbrElement& library, LbrElement& device, const LbrImportedPins& imported,
                   const std::optional<Pinmap>& corrected) {
  const LbrElement* package = lbr_find_named(lbr_contents(library, "packages"), "package", package_of(device));
  // Compares addresses, not names: `imported.package` has to point into this library, as a copy of
  // the package would not count.
  const bool is_meant = package && package == imported.package;
  const bool is_redrawn = is_meant && !imported.old_pads.empty();
  const Pinmap pinmap = lbr_device_pinmap(device);
  // A device on the right footprint that was never connected has nothing to compare, so it takes
  // the imported numbers directly.
  if (is_meant && pinmap.empty()) return lbr_join_pins(device, imported.pinmap, *package);
  const bool has_pins = has_same_pins(pinmap, imported.pinmap);
  const bool is_up_to_date = pinmap.empty() || (has_pins && is_numbered_like(pinmap, imported.pinmap));
  // A redrawn footprint goes on even when its numbers agree, because its connections have to be
  // made again with the pads it has now.
  if (is_up_to_date && !is_redrawn) return;
  if (package && corrected && is_numbered_like(pinmap, *corrected))
    return lbr_join_pins(device, imported.pinmap, *package);
  // A device with the same pins in a numbering of its own falls through here and stays as it is.
  // With other pins, its connections would name pins that the new symbol doesn't have.
  if (!has_pins)
    throw LbrError::refused(
        fill("footprint {} of the component has other pins than the new symbol: import under "
             "another name",
             {package_of(device)}));
}

}  // namespace

void lbr_join_pins(LbrElement& device, const std::vector<LbrPinmapEntry>& pinmap, const LbrElement& package) {
  // The pads are matched and the missing ones collected before the device is touched, so a refusal
  // leaves it unchanged and names all the failing pins at once.
  const std::vector<LbrPinPads> pins = lbr_join_pads(pinmap, package);
  std::vector<std::string> missing;
  for (const LbrPinPads& each : pins)
    if (each.pads.empty()) missing.push_back(fill("{} ({})", {each.numbers.front(), each.pin}));
  if (!missing.empty())
    throw LbrError::refused(
        fill("pins with no pad of that number on {}: {}", {lbr_name(package), join(missing, ", ")}));
  lbr_element_set(device, "package", lbr_name(package));
  device.children.remove_if([](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(lbr_connects(pins));
}

LbrElement lbr_imported_devices(LbrElement& library, const LbrElement* old, const LbrImportedPins& imported) {
  LbrElement devices = lbr_element_new("devices");
  if (old) devices.children = lbr_contents(*old, "devices");
  // Taken before the loop, which overwrites the pin maps that this reads.
  const std::optional<Pinmap> corrected = corrected_numbers(devices, imported);
  for (LbrElement& device : lbr_children(devices, "device"))
    if (!package_of(device).empty()) update_device(library, device, imported, corrected);

  const LbrElement* package = imported.package;
  const auto is_on_it = [&](const LbrElement& device) { return package && package_of(device) == lbr_name(*package); };
  if (package && std::ranges::none_of(devices.children, is_on_it))
    lbr_join_pins(lbr_device_for_package(devices, lbr_name(*package)), imported.pinmap, *package);
  // A component with neither old devices nor a footprint still gets one device, which holds the
  // pin numbers below.
  if (devices.children.empty()) devices.children.push_back(lbr_element_with_attrs("device", {{"name", ""}}));

  const std::vector<std::string> pads = package ? lbr_pad_names(*package) : std::vector<std::string>();
  // Compared as sets, so a new order of the pads alone doesn't count. Going from pads 1, 2 to 1,
  // 2, 3 does, and costs the device its 3D body.
  const bool is_another = !imported.old_pads.empty() && std::set(pads.begin(), pads.end()) != imported.old_pads;
  for (LbrElement& device : lbr_children(devices, "device")) {
    // Without a footprint, the numbers wait in the device for one.
    const bool waits = package_of(device).empty();
    // Called with an empty list too, since this is also what gives a device without a technology
    // one.
    lbr_set_parameters(
        library, device,
        waits ? LbrParameters{{std::string(kPinmapAttribute), lbr_pinmap_text(imported.pinmap)}} : LbrParameters());
    if (is_another && is_on_it(device))  // the 3D body may be another as well
      device.children.remove_if([](const LbrElement& child) { return child.tag == "package3dinstances"; });
  }
  return devices;
}

}  // namespace lbr
