// The two text formats in which a part can be given: one record a line, its
// fields separated by "|". A footprint spec is in millimetres:
//
//   META|name|description
//   PAD|number|x|y|w|h|shape|hole|top or bottom|corner %
//   LINE|layer|x1|y1|x2|y2|width
//   ARC|layer|cx|cy|r|width|from|to
//   DISC|layer|x|y|r
//
// A symbol spec is in mil and may hold several drawings ("modes") of one symbol:
//
//   META|name|description|prefix
//   MODE|…
//   RECT|mode|x1|y1|x2|y2
//   LINE|mode|x1|y1|x2|y2
//   ARC|mode|cx|cy|r|from|to
//   PIN|mode|number|name|x|y|left, right, up or down|length|hidden|electrical type
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/drawing.h"
#include "lbr/element.h"

namespace lbr {

struct LbrFootprintSpec {
  std::string name;
  std::string description;
  Json layout;  // as lbr_create_footprint takes it
  std::vector<std::string> warnings = {};
};

/// Throws LbrError that names the line at fault.
LbrFootprintSpec parse_footprint_spec(std::string_view text);

struct LbrSpecPin {
  std::string number;
  std::string name;
  LbrPoint at;  // where nets connect, in millimetres
  std::string_view rotation;
  std::string_view length;
  std::string_view direction;
  bool hidden = false;
};

struct LbrSymbolSpec {
  std::string name;
  std::string description;
  std::string prefix = "U";
  std::size_t modes = 0;  // as declared, so 0 when there is only the one
  LbrElements drawing;
  std::vector<LbrSpecPin> pins;
};

/// Reads the drawing of one mode. Throws LbrError like the above.
LbrSymbolSpec parse_symbol_spec(std::string_view text, std::string_view mode);

}  // namespace lbr
