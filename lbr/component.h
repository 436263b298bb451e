// What a component (a `deviceset`) of a library says about itself.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// The component that a caller means by `name`. Throws LbrError when there is none.
LbrElement& lbr_find_component(LbrElement& root, std::string_view name);

/// The attribute in which a component without a footprint keeps the pad numbers
/// of its pins, such as "8:P.V+;1:G$1.OUTA": pad, gate and pin of each.
inline constexpr std::string_view kPinmapAttribute = "ZURN_PINMAP";

struct LbrPinmapEntry {
  std::string pad;
  std::string gate;
  std::string pin;
};

/// Which pad each pin joins: from the connects of the first device that has any,
/// else from the pin map attribute.
std::vector<LbrPinmapEntry> lbr_existing_pinmap(const LbrElement& component);
/// The same for one footprint: a device that is already on it knows best, since
/// a transistor's pads may be numbered differently on each footprint.
std::vector<LbrPinmapEntry> lbr_pinmap_for(const LbrElement& component, std::string_view footprint);
/// The value of the pin map attribute.
std::string lbr_pinmap_text(const std::vector<LbrPinmapEntry>& pinmap);

/// Appends {name, value, hidden} to `records` for each attribute below `element`;
/// the pin map is none that users should see.
void lbr_collect_params(const LbrElement& element, Json& records);

struct LbrGateSymbols {
  std::string component;             // as stored
  std::vector<std::string> symbols;  // of each gate, repeats included
};

/// Takes the first component of that name in any ASCII case. Throws LbrError when there is none.
LbrGateSymbols lbr_deviceset_gate_symbols(const LbrElement& root, std::string_view name);

}  // namespace lbr
