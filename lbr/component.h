// What a component (a `deviceset`) of a library says about itself. Callers know components as symbols, hence the
// refusal "no symbol LM358".
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The component that a caller means by `name`. Throws LbrError when there is none.
LbrElement& lbr_find_component(LbrElement& root, std::string_view name);

/// Gives the component this description in place of an older one.
void lbr_set_description(LbrElement& component, const std::string& description);
/// The names of the component's footprints, each once.
std::vector<std::string> lbr_footprints_of(const LbrElement& component);

/// What a pin's `direction` may be, each at its number for callers.
inline constexpr std::array<std::string_view, 8> kPinDirections = {"in", "io", "out", "oc", "pas", "hiz", "", "pwr"};

/// The attribute in which a component without a footprint keeps the pad numbers of its pins.
inline constexpr std::string_view kPinmapAttribute = "ZURN_PINMAP";

struct LbrPinmapEntry {
  std::string pad;
  std::string gate;
  std::string pin;

  bool operator==(const LbrPinmapEntry&) const = default;
};

/// Which pads a device joins to which pins.
std::vector<LbrPinmapEntry> lbr_device_pinmap(const LbrElement& device);
/// The same of its `connects` alone.
std::vector<LbrPinmapEntry> lbr_connects_pinmap(const LbrElement& connects);
/// Those of the first device that joins any, else from the pin map attribute. Other footprints may number their
/// pins differently: `lbr_join_footprint` knows what a further one gets.
std::vector<LbrPinmapEntry> lbr_existing_pinmap(const LbrElement& component);

/// A pin map as callers and the attribute have it, such as "8:P.V+;1:G$1.OUTA": pad, gate and pin of each. What
/// separates them is written %3B, %3A and %2E within a name.
std::string lbr_pinmap_text(const std::vector<LbrPinmapEntry>& pinmap);
/// An item may lack the gate. Without a colon it is left out.
std::vector<LbrPinmapEntry> lbr_read_pinmap(std::string_view text);
/// A name in such a text as it was before.
std::string lbr_pinmap_name(std::string_view written);

/// Whether that gate is only placed when it is asked for, as the supply pins of an op amp.
bool lbr_comes_on_request(const LbrElement& gate);

/// The component's pins by gate.
std::vector<std::pair<std::string, std::string>> lbr_component_pins(const LbrElement& library,
                                                                    const LbrElement& component);

/// Appends {name, value, hidden} to `records` for each attribute below `element`;
/// the pin map is none that users should see.
void lbr_collect_params(const LbrElement& element, Json& records);

struct LbrGateSymbols {
  std::string component;             // as stored
  std::vector<std::string> symbols;  // of each gate, repeats included
};

/// Throws LbrError when there is no such component.
LbrGateSymbols lbr_deviceset_gate_symbols(const LbrElement& root, std::string_view name);

/// That symbol of the component, to be changed. Its gates get a copy when other components draw it as well.
LbrElement& lbr_own_symbol(LbrElement& root, const std::string& component, const std::string& symbol);

}  // namespace lbr
