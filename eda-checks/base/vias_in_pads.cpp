/*
 * Lists small surface pads whose solder can run into a via. For each placed part it takes the pads
 * without holes, derives an area limit from them, and looks for a through via whose hole reaches
 * into the pad's copper.
 */
#include "eda-checks/base/vias_in_pads.h"

#include <algorithm>

#include "eda-checks/base/answers.h"
#include "eda-checks/base/box_index.h"

namespace eda {
namespace {

constexpr double kLargestLead = 1.5;  // mm2; a larger pad has solder to spare

double area(const Pad* pad) { return pad->size_x * pad->size_y; }

bool has_paste(const Pad& pad) { return std::ranges::count((*pad.json)["closed"].items(), Json("paste")) == 0; }

/// A via that ends inside the board holds next to nothing.
bool goes_through(const Via& via) {
  const Json& ends = (*via.json)["layers"];
  // Without a pair of layers the via counts as going through.
  return ends.size() != 2 || (ends[0] == Json("F.Cu") && ends[1] == Json("B.Cu"));
}

}  // namespace

double largest_lead_area(const std::vector<const Pad*>& surface) {
  std::vector<double> areas;
  std::ranges::transform(surface, std::back_inserter(areas), area);
  // One big pad hardly moves the median: areas of 0.3, 0.3 and 9 give a limit of 1.2.
  return 4 * median_value(std::move(areas)).value_or(0);
}

Json leads_with_open_vias(const BoardModel& board) {
  const BoxIndex vias(board.vias, [](const Via& via) { return segment_box(via.at, via.at).grown(via.drill / 2); });
  const auto has_open_via = [&](const Pad* pad) {
    const CopperShape copper = pad_copper_shape(*pad);
    return vias.any_near(pad_bounds(*pad), [&](std::size_t i) {
      const Via& via = board.vias[i];
      // The hole has to overlap the copper by more than the tolerance; touching is not enough.
      return goes_through(via) && probe_segment_distance(copper, via.at, via.at) < via.drill / 2 - kGapTolerance;
    });
  };
  Json labels = Json::array();
  const auto pads = pads_by_ref(board);
  for (const Component& part : board.components) {
    if (!part.placed) continue;
    std::vector<const Pad*> surface = pads[part.ref];
    std::erase_if(surface, [](const Pad* pad) { return pad->drill > 0; });
    // From a median of 0.375 mm2 on, the fixed limit decides.
    const double most = std::min(largest_lead_area(surface), kLargestLead);
    for (const Pad* pad : surface)
      if (area(pad) <= most && has_paste(*pad) && has_open_via(pad)) labels.push_back(pad_label(board, *pad));
  }
  return labels;
}

}  // namespace eda
