// Clones, renames and removes whole components (`deviceset` elements).
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

// Names are looked up as callers write them. Each throws LbrError when there is no
// such component, when another one has the new name, and for an empty new name; the
// tree may then be half changed.

/// Copies a component with the symbols that its gates draw. Order numbers go, unless the new name holds the old one as
/// a word. Answers {from, to, primitives, displayModeCount, numbersDropped? or warnings?}.
Json lbr_clone_component(LbrElement& root, std::string_view from, std::string_view to);
/// Symbols and footprints keep their names.
Json lbr_rename_component(LbrElement& root, std::string_view from, std::string_view to);
/// Removes a component and the symbols that no other component draws.
Json lbr_remove_component(LbrElement& root, std::string_view name);

}  // namespace lbr
