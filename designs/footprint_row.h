// Footprints side by side on a board, to be looked at and measured.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "designs/board_builder.h"
#include "lbr/element.h"

namespace designs {

/// Where a row goes on, and how its parts are numbered.
struct RowStart {
  lbr::LbrPoint at{3, 0};
  long long number = 1;
  std::size_t existing_parts = 0;
};
/// To the right of everything on the board; numbers follow those of the parts with `prefix`.
RowStart row_after(const lbr::LbrElement& board_document, std::string_view prefix);

struct FootprintRow {
  std::vector<PlacedPart> parts;  // their middles at the height of the start
  double end = 0;                 // with the gap after the last part
  double tallest = 0;
};
/// The footprints of a library's packages in that order. Throws LbrError when one is missing.
FootprintRow footprint_row(const lbr::LbrElement& library, const std::vector<std::string>& footprints,
                           std::string_view prefix, const RowStart& start);

}  // namespace designs
