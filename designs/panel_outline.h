// What a panel's copies keep of the board's outline. The panel's cuts run along the box
// around each copy and take the place of the edges that lie on it.
#pragma once

#include "lbr/element.h"

namespace designs {

struct CopiedDrawing {
  lbr::LbrElements plain;
  lbr::LbrElements edges;  // those on the box, of copies that are cut apart
  /// The outline meets its box with no straight edge, as a round one. Drawn whole it would
  /// cut the copies free of the panel, so they go without.
  bool outline_left_out = false;
};

/// The board's drawing without edges on the box, but with the outline's notches and round
/// corners and with the slots and windows inside, also slots that are drawn as one line. Whatever else the outline
/// layer holds goes. Copies that nothing cuts apart have no outline of their own: what is left of it would be loose
/// lines.
CopiedDrawing drawing_for_copies(lbr::LbrElements plain, bool are_cut);

}  // namespace designs
