// The pad table of a land pattern, from the numbers that a datasheet gives.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// In mm about the part's centre, y up, rounded to 0.001 mm.
struct LandPad {
  std::string name, shape;
  double x, y, w, h;

  Box box() const { return {x - w / 2, y - h / 2, x + w / 2, y + h / 2}; }
};

struct LandPads {
  std::vector<LandPad> pads;
  std::string problem;  // what is wrong with the arguments; empty when the pads are good
};

/// `family` in lower case. An exposed pad comes last.
LandPads land_pads(const Json& args, const std::string& family);

}  // namespace eda
