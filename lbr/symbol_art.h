// What a component's symbols draw besides their pins: outline artwork, and the
// parameters that show on the sheet.
#pragma once

#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/drawing.h"
#include "lbr/element.h"

namespace lbr {

/// The body and the polylines of one symbol of a KiCad symbol library.
struct LbrSymbolArt {
  LbrBox body;  // empty when the symbol has no readable rectangle
  std::vector<std::vector<LbrPoint>> polylines;
};
LbrSymbolArt lbr_kicad_symbol_art(std::string_view kicad_text, std::string_view symbol);

/// Draws the artwork that `kicad_text` has for the component into each of its symbols,
/// fitted to the symbol's body. `clear` removes earlier artwork first and keeps the
/// body's edges. Throws LbrError when there is no such component, artwork or body.
Json lbr_add_symbol_art(LbrElement& root, std::string_view component, std::string_view kicad_text, bool clear);

/// Shows or hides an attribute such as MPN on the sheet, by a text in each symbol of
/// the component. Throws LbrError when there is no such component.
Json lbr_set_visibility(LbrElement& root, std::string_view component, std::string_view parameter, bool visible);

}  // namespace lbr
