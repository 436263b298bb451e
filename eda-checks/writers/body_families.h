// Package bodies from the dimensions of a datasheet.
//
// The body is centred on the origin and stands on z = 0, with pin 1 at the top
// left; of a header, pin 1 is the origin. Solids may touch and overlap.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/writers/body_solids.h"

namespace eda {

struct BodyFamily {
  std::string_view name;
  std::vector<std::string_view> aliases;
  /// Millimetres by JEDEC letter, and the counts `pins`, `rows` and `cols`.
  Json dimensions;
  /// The plastic body comes first, then leads, pads, balls or the can.
  std::vector<BodySolid> (*solids)(const Json& dimensions);
  /// Its leads come in groups of so many, one on each side.
  int pins_step = 1;
  /// What many datasheets of such parts call a dimension, and its letter here.
  std::vector<std::pair<std::string_view, std::string_view>> other_letters;
};

const std::vector<BodyFamily>& body_family_table();
/// By name or alias, as people write them: "SOT-23-3", "Mini-MELF". Null when there is none.
const BodyFamily* find_body_family(std::string_view name);

}  // namespace eda
