// The silkscreen as the `silk` companion tells it: parts with their designator texts.
#pragma once

#include <optional>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

struct SilkPart : BoardRecord {
  NameId ref = 0;  // in `SilkParts::refs`
  bool bottom = false;
  std::optional<Box> box;    // its body and its pads; nothing when it has neither
  bool label_shown = true;   // a designator counts as shown unless it says otherwise
  std::optional<Box> label;  // the designator where it stands now, shown or not

  double area() const { return box ? box->width() * box->height() : 0; }
  /// The designator as something to keep clear of: nothing when it is hidden.
  std::optional<Box> designator_box() const { return label_shown ? label : std::nullopt; }
};

/// `silk` must outlive the result. Parts keep the order of its `components`.
struct SilkParts {
  NameTable refs;  // those of the board and further ones
  std::vector<SilkPart> parts;
};
SilkParts read_silk_parts(const Json& silk, const BoardModel& board);

/// Equal ones keep their order.
std::vector<const SilkPart*> larger_box_first(std::vector<const SilkPart*> parts);

}  // namespace eda
