/*
 * Makes a box for each lead that sticks out on the far side of the board, taking the places from
 * drilled pads and the length from the part's bodies or, without any, from the usual length.
 */
#include "eda-checks/base/leads.h"

#include <map>

#include "eda-checks/base/designators.h"

namespace eda {

std::vector<PartBody> leads_past_board(const BoardModel& board, const std::vector<PartBody>& bodies,
                                       double usual_length) {
  std::map<std::string_view, double> lengths;
  for (const PartBody& body : bodies) {
    // The entry starts at 0, so a part whose bodies don't reach through is still known and gets no
    // leads, instead of falling back on the usual length.
    double& length = lengths.try_emplace(body.ref, 0).first->second;
    length = max_number(length, body.past_far_side);
  }
  std::map<std::string_view, bool> on_bottom;
  for (const Component& component : board.components) on_bottom[board.ref(component)] = component.bottom;

  const auto pads = pads_by_ref(board);
  std::vector<PartBody> leads;
  for (NameId part = 1; part < board.refs.size(); ++part) {
    const std::string& ref = board.refs.text(part);
    const auto known = lengths.find(ref);
    // The holes of a test point are empty.
    const double usual = designator_prefix(ref) == "TP" ? 0 : usual_length;
    const double length = known == lengths.end() ? usual : known->second;
    if (!(length > 0)) continue;
    for (const Pad* pad : soldered_pads(pads[part])) {
      if (!(pad->drill > 0)) continue;
      const Point hole = hole_center(*pad);
      const Box box = segment_box(hole, hole).grown(pad->drill / 2);
      // Leads come out opposite their part. A part without a component gets false from the map, so
      // it counts as being on top and its leads are at the bottom.
      leads.push_back({.ref = ref, .box = box, .z1 = length, .bottom = !on_bottom[ref]});
    }
  }
  return leads;
}

}  // namespace eda
