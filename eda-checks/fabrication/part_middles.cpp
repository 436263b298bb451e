#include "eda-checks/fabrication/part_middles.h"

#include "core/base/numbers.h"
#include "eda-checks/base/records.h"

namespace eda {

PartMiddles::PartMiddles(const Json& board) {
  for (const Json& pad : board["pads"].items()) {
    // `at` is the pad's own place, also where its copper reaches to one side.
    const Point at = pad["at"].is_array() ? json_xy(pad["at"]) : record_point(pad);
    pads_[pad["ref"].as_text()].push_back(at);
  }
}

Point PartMiddles::of(const Json& component) const {
  const auto pads = pads_.find(component["ref"].as_text());
  if (pads == pads_.end()) return record_point(component);
  // The box lies as the part does: round a slanted SOT-23, an upright one would be half a millimetre off.
  const double turn = component["rotation"].as_double() * (component["side"] == Json("bottom") ? -1 : 1);
  Ring upright;
  for (const Point pad : pads->second) upright.push_back(turned(pad, -turn));
  const Point middle = turned(ring_bounds(upright).center(), turn);
  return {round_to(middle.x, 6) + 0.0, round_to(middle.y, 6) + 0.0};  // 0.0, not -0.0
}

}  // namespace eda
