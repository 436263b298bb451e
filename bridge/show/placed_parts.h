// The parts that are placed in an open schematic or on an open board.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct TourPart {
  std::string name;
  std::string value;
  double x_mm = 0, y_mm = 0;
};

/// `entity` is "Instance" for a schematic and "Element" for a board. Empty when they can't be read.
std::vector<TourPart> list_design_parts(HandlerContext& context, const Json& document_id, std::string_view entity);
