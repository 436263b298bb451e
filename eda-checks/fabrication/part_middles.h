// Where the machine takes the parts of a board.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// The parts' middles: that of the box round the centres of a part's pads. A part's origin may lie anywhere.
class PartMiddles {
 public:
  explicit PartMiddles(const Json& board);

  /// Its origin when the part has no pads.
  Point of(const Json& component) const;

 private:
  std::unordered_map<std::string, std::vector<Point>> pads_;  // by designator
};

}  // namespace eda
