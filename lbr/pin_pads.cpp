/*
 * Deals a package's pads out to the pins of a map and writes the outcome as a device's connects.
 * lbr_join_pads first refuses a map with a shared pad, then lets WantedPads index the map by pad
 * name and by number, and then goes through the package's pads. A pad named in the map goes to its
 * pin; a number alone decides only if a single pin asks for it. lbr_tell_open_pads reads finished
 * connects and reports the pads that none of them names.
 */
#include "lbr/pin_pads.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/json_pad.h"

namespace lbr {

namespace {

// A template because it serves map entries as well as joined pins; both have a gate and a pin. It
// returns the error, and the caller throws it.
template <typename Pin>
LbrError shared_pad(const std::string& pad, const Pin& one, const Pin& other) {
  return LbrError::refused(fill("pad {} would be on two pins, {}.{} and {}.{}: give each pin a pad of its own",
                                {pad, one.gate, one.pin, other.gate, other.pin}));
}

/// The pins of a map, and which of them ask for a pad.
struct WantedPads {
  std::vector<LbrPinPads> pins;
  // Both indexes hold positions in `pins`, which stay right while that vector grows, as pointers
  // would not.
  std::map<std::string, std::size_t> by_name;
  std::map<std::string, std::vector<std::size_t>> by_number;

  explicit WantedPads(const std::vector<LbrPinmapEntry>& pinmap) {
    std::map<std::pair<std::string, std::string>, std::size_t> places;
    for (const LbrPinmapEntry& entry : pinmap) {
      // For a new pin, pins.size() is the position it is about to get; for a known one the earlier
      // position stays.
      const auto [place, is_new] = places.try_emplace({entry.gate, entry.pin}, pins.size());
      if (is_new) pins.push_back({entry.gate, entry.pin, {}, {}});
      const std::size_t pin = place->second;
      by_name.emplace(entry.pad, pin);
      const std::string number = lbr_pad_base(entry.pad);
      // A pin mapped to 3 and 3@2 asks for number 3 once. Entered twice, it would look like two
      // rivals, and a further pad 3@3 would go to nobody.
      if (std::ranges::count(pins[pin].numbers, number) > 0) continue;
      pins[pin].numbers.push_back(number);
      by_number[number].push_back(pin);
    }
  }
};

}  // namespace

void lbr_tell_open_pads(Json& told, const LbrElement& package, const LbrElement& device) {
  std::set<std::string> joined;
  for (const LbrElement& connect : lbr_contents(device, "connects"))
    for (const std::string& pad : split_words(lbr_attr_text(connect.attributes, "pad"))) joined.insert(pad);
  Json open = Json::array();
  for (const std::string& pad : lbr_pad_names(package))
    if (!joined.contains(pad)) open.push_back(pad);
  if (!open.items().empty()) told.set("padsWithoutPin", open);
}

// Without an @, find gives npos and substr keeps the whole name.
std::string lbr_pad_base(const std::string& pad) { return pad.substr(0, pad.find('@')); }

std::vector<std::string> lbr_pad_names(const LbrElement& package) {
  std::vector<std::string> names;
  for (const LbrElement& child : package.children)
    if (const std::string* name = lbr_attr(child.attributes, "name"); name && lbr_is_pad_tag(child.tag))
      names.push_back(*name);
  return names;
}

void lbr_check_pad_name(std::string_view name) {
  if (name.find_first_of(" \t\r\n") != std::string_view::npos)
    throw LbrError::refused(fill("pad '{}': a pad number can't hold a blank", {name}));
}

void lbr_refuse_shared_pads(const std::vector<LbrPinmapEntry>& pinmap) {
  std::map<std::string_view, const LbrPinmapEntry*> owners;
  for (const LbrPinmapEntry& entry : pinmap) {
    // Entries without a pad claim nothing, so many pins may have none.
    if (entry.pad.empty()) continue;
    // emplace keeps the first entry for a pad, so later ones are compared with that. The same pin
    // may repeat its pad.
    const LbrPinmapEntry& owner = *owners.emplace(entry.pad, &entry).first->second;
    if (owner.gate != entry.gate || owner.pin != entry.pin) throw shared_pad(entry.pad, owner, entry);
  }
}

std::vector<LbrPinPads> lbr_join_pads(const std::vector<LbrPinmapEntry>& pinmap, const LbrElement& package) {
  lbr_refuse_shared_pads(pinmap);
  WantedPads wanted(pinmap);
  std::vector<LbrPinPads>& pins = wanted.pins;
  const std::vector<std::string> pads = lbr_pad_names(package);
  for (const std::string& pad : pads) {
    const std::vector<std::size_t>& of_number = wanted.by_number[lbr_pad_base(pad)];
    const auto named = wanted.by_name.find(pad);
    // With A on 3 and B on 3@2, the pads 3 and 3@2 go to their pins by name, but 3@3 has two
    // candidates and stays open. A number that nobody wants has an empty list and is passed over,
    // too.
    if (named == wanted.by_name.end() && of_number.size() != 1) continue;
    // Checked only for pads that get a pin: a blank in another one's name never reaches a connect.
    lbr_check_pad_name(pad);
    pins[named == wanted.by_name.end() ? of_number.front() : named->second].pads.push_back(pad);
  }
  // A pin is left without a pad although there is one of its number: another pin wants that too.
  for (const std::string& pad : pads) {
    const std::vector<std::size_t>& of_number = wanted.by_number[lbr_pad_base(pad)];
    // If the package has just the pad 3, B from the example above ends up empty and the map is
    // refused. A pin alone with its number has got the pad by now, so an empty one has a rival
    // here.
    if (std::ranges::any_of(of_number, [&](std::size_t pin) { return pins[pin].pads.empty(); }))
      throw shared_pad(pad, pins[of_number.front()], pins[of_number.back()]);
  }
  // `pins` is a reference to a member, which a plain return would copy.
  return std::move(pins);
}

LbrElement lbr_connects(const std::vector<LbrPinPads>& pins) {
  LbrElement connects = lbr_element_new("connects");
  for (const LbrPinPads& each : pins)
    connects.children.push_back(
        lbr_element_with_attrs("connect", {{"gate", each.gate}, {"pin", each.pin}, {"pad", join(each.pads, " ")}}));
  return connects;
}

}  // namespace lbr
