// Joining a component's pins to a footprint's pads by their numbers. A pad is on one pin at most:
// on two it would short them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/component.h"
#include "lbr/element.h"

namespace lbr {

/// The names of a package's pads in its order.
std::vector<std::string> lbr_pad_names(const LbrElement& package);

/// Tells a caller under padsWithoutPin which of a package's pads the device has no pin on, if there are any. A chip's
/// heat-sink that its symbol lacks would be soldered to nothing.
void lbr_tell_open_pads(Json& told, const LbrElement& package, const LbrElement& device);

/// The number that a pad's name stands for: "3" for 3@2.
std::string lbr_pad_base(const std::string& pad);

/// Throws LbrError for a name with a blank, which in a `connect` would name two pads.
void lbr_check_pad_name(std::string_view name);

/// Throws LbrError when the map gives one pad to two pins.
void lbr_refuse_shared_pads(const std::vector<LbrPinmapEntry>& pinmap);

struct LbrPinPads {
  std::string gate;
  std::string pin;
  std::vector<std::string> numbers;  // what the map asks for: "3" for the pads 3, 3@2 and 3@3
  std::vector<std::string> pads;     // in the package's order; none when it has no such number
};

/// The pins in the order of the map. A pad that the map names goes to that pin, another to the only
/// pin of its number. Throws LbrError when two pins would have to share one.
std::vector<LbrPinPads> lbr_join_pads(const std::vector<LbrPinmapEntry>& pinmap, const LbrElement& package);

/// The `connects` element of a device.
LbrElement lbr_connects(const std::vector<LbrPinPads>& pins);

}  // namespace lbr
