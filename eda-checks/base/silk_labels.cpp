/*
 * Joins two sources into one list of parts: body, side and designator text from the silk records,
 * and pad bounds from the board, matched by designator.
 */
#include "eda-checks/base/silk_labels.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "eda-checks/base/records.h"

namespace eda {

SilkParts read_silk_parts(const Json& silk, const BoardModel& board) {
  std::unordered_map<NameId, Box> pads;
  for (const Pad& pad : board.pads) {
    // Pads without a designator belong to the parts without one.
    const auto [box, first] = pads.try_emplace(std::max(pad.ref, -1), kNoBox);
    box->second = joined(box->second, pad_rect_bounds(pad));
  }
  // Starting from the board's table keeps its ids valid, so `part.ref` can look up the boxes
  // gathered by `pad.ref`.
  SilkParts silk_parts{board.refs, {}};
  for (const Json& record : silk["components"].items()) {
    SilkPart part;
    part.json = &record;
    part.ref = silk_parts.refs.add_value(record["ref"]);
    part.bottom = part.text("side") == "bottom";
    part.box = silk_box(record["body"]);
    // A part without a body gets the box of its pads alone.
    if (const auto box = pads.find(std::max(part.ref, -1)); box != pads.end()) {
      part.box = joined(part.box.value_or(kNoBox), box->second);
    }
    part.label_shown = !record["name"]["shown"].is_false();
    part.label = silk_box(record["name"]["box"]);
    silk_parts.parts.push_back(part);
  }
  return silk_parts;
}

std::vector<const SilkPart*> larger_box_first(std::vector<const SilkPart*> parts) {
  // Parts without a box have area 0 and come last.
  std::ranges::stable_sort(parts, std::greater(), &SilkPart::area);
  return parts;
}

}  // namespace eda
