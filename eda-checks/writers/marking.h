// Text on top of a package body, as thin strokes that travel in its STEP file.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "eda-checks/writers/body_solids.h"

namespace eda {

/// A straight stroke on a grid 1 wide and 2 tall, the baseline at 0.
struct FontStroke {
  double x0, y0, x1, y1;
};
/// Capitals, digits and a few signs. Null for a character that the font lacks; a blank has no strokes.
const std::vector<FontStroke>* marking_font(char32_t character);

struct Marking {
  std::vector<BodySolid> strokes;
  std::string not_drawn;  // characters that the font lacks, in order of appearance
};

/// The lines of `text` in the middle of the carrier's top, as large as fits.
/// Neither style cuts into the body: engraved strokes are only thinner.
Marking body_marking_strokes(std::string_view text, bool engraved, const BodySolid& carrier);

}  // namespace eda
