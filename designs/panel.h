// A manufacturing panel: copies of a board on one new board, with what the plan of the
// check engine ("panelize") draws around them.
#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

/// The hidden attribute in which a panel's part notes what its board's schematic told of it.
inline constexpr std::string_view kToldPart = "ZURN_PART";

struct BuiltPanel {
  std::size_t copies = 0;
  std::size_t parts = 0;
  std::size_t holes = 0;
  std::size_t fiducials = 0;
  bool outline_left_out = false;  // panel_outline.h says when
  bool one_plate = false;         // nothing cuts the copies apart, or off the rails
  /// What is made and reaches beyond the board's box, such as "polygon of GND on layer 1". The outline
  /// cut it off; in the panel it lies on the neighbours and the rails.
  std::set<std::string> beyond_board;
  /// Parts that lie on the next copy or on its parts, and how far apart the copies must be so that none does.
  std::vector<std::string> parts_on_next_copy;
  double gap_needed = 0;
};

/// Turns the board document into the panel. The first copy keeps the board's names; in
/// copy k every part and net carries "_k". Throws LbrError when the plan can't be built.
/// The panel's file notes of what it is made, for whoever orders it: `of` tells the board, which may be corrected by
/// then, and each copied part its original. `parts` {part: what its schematic tells} is noted by those that it names.
BuiltPanel build_panel(lbr::LbrElement& document, const Json& plan, const Json& of = {}, const Json& parts = {});

}  // namespace designs
