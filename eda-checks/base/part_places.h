// Where the parts are: where their pads are, and their bodies, as drawn or in 3D. The free room that many footprints
// draw round a part doesn't count.
#pragma once

#include <optional>
#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/bodies.h"

namespace eda {

class PartPlaces {
 public:
  /// `bodies` are those in 3D, and count before the drawn ones. Both must outlive this.
  PartPlaces(const BoardModel& board, const std::vector<PartBody>& bodies);

  /// Whether the two can't both be there. For parts on one side.
  bool meet(NameId a, NameId b) const;
  /// The box round its pads and bodies; `kNoBox` for a part without either.
  const Box& box(NameId part) const { return places_[part].box; }
  /// The boxes that a part takes, seen from above: at least the one round all its pads.
  std::vector<Box> boxes(NameId part) const;

 private:
  struct Place {
    std::vector<CopperShape> pads;
    std::vector<PartBody> bodies;
    std::optional<Box> round_pads;
    Box box = kNoBox;
  };

  ByName<Place> places_;
};

/// Pairs of parts that are bought, of which only one can be soldered, each as [designator, designator]: pads of theirs
/// touch.
Json parts_on_one_place(const BoardModel& board);

}  // namespace eda
