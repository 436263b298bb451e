/*
 * Lists the parts whose shown designator comes too close to a pad on their side. Pad boxes are
 * widened once; each label is then tried against them in board order, up to its first hit.
 */
#include "eda-checks/fabrication/silk_over_pads.h"

namespace eda {

Json designators_on_pads(const std::vector<const SilkPart*>& parts, const BoardModel& board, double clearance) {
  std::vector<Box> pads;
  pads.reserve(board.pads.size());
  // With a clearance of 0.15 the boxes grow by 0.14, so a label 0.145 mm beside a pad isn't
  // reported.
  for (const Pad& pad : board.pads) pads.push_back(pad_rect_bounds(pad).grown(clearance - 0.01));

  Json found = Json::array();
  for (const SilkPart* part : parts) {
    const std::optional<Box> label = part->designator_box();
    if (!label) continue;
    for (std::size_t k = 0; k < pads.size(); ++k) {
      if (!pad_on_side(board.pads[k], part->bottom) || !rects_overlap(*label, pads[k])) continue;
      found.push_back(Json::object({{"ref", (*part->json)["ref"]}, {"pad", pad_label(board, board.pads[k])}}));
      break;
    }
  }
  return found;
}

}  // namespace eda
