// Parts as the placement checks see them: pads and bodies that move together.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/bodies.h"
#include "eda-checks/base/check_input.h"

namespace eda {

struct Pose {
  double x = 0, y = 0, rotation = 0;
};

struct PlacedPart {
  NameId ref = 0;  // in the board's `refs`
  Pose pose;
  bool bottom = false;
  std::vector<const Pad*> pads = {};     // in board order; the board must outlive them
  std::vector<CopperShape> beside = {};  // what else of its footprint takes room: drawn copper, and holes for pegs
  std::vector<Box> bodies = {};
};

/// By designator, in byte order: C10 comes before C2.
using PartMap = std::map<std::string, PlacedPart, std::less<>>;

/// One part for each designator among the board's components; the last one wins.
PartMap build_part_map(const BoardModel& board, const CheckInput& input);
/// The part with this designator, letter by letter, else the first in any ASCII case; `end()` when there is none.
PartMap::const_iterator find_part(const PartMap& parts, std::string_view ref);

/// How far the part turns on the board, counter-clockwise, when its rotation
/// becomes `rotation`. A part on the bottom is seen from behind: its rotation counts clockwise.
double board_turn(const PlacedPart& part, double rotation);
/// Where a point of the part goes when the part moves to `pose`.
Point move_with_part(const PlacedPart& part, Point p, const Pose& pose);
/// The pad after that move, with the copper that is drawn for it.
Pad moved_pad(const PlacedPart& part, const Pad& pad, const Pose& pose);
/// From the part's origin to the pad, with the part turned to `rotation`.
Point pad_offset_at(const PlacedPart& part, const Pad& pad, double rotation);
/// The box of the part's footprint and bodies as if it stood at `pose`; nothing for a
/// part that has neither pads nor bodies.
std::optional<Box> part_box_at(const PlacedPart& part, const Pose& pose);
inline std::optional<Box> part_box(const PlacedPart& part) { return part_box_at(part, part.pose); }

/// A part reduced to one box: its pads with what is drawn round them, its pegs, and its bodies when they are given.
struct PartBox {
  NameId ref = 0;
  bool bottom = false;
  Box box = kNoBox;
};
/// For each designator that has pads, in byte order of the designators.
std::vector<PartBox> part_boxes(const BoardModel& board, const std::vector<PartBody>& bodies);

/// What each part's footprint takes beside its pads.
ByName<std::vector<CopperShape>> footprint_extras(const BoardModel& board);

/// Where nothing can stand on this side although none of its parts is there: holes,
/// and pads and drawn copper of parts on the other side (pins, edge contacts). Those of
/// the part `except` don't count.
std::vector<Box> pads_from_elsewhere(const BoardModel& board, bool bottom, NameId except = 0);

/// Tells parts that are stacked on purpose (a test point under a raised module)
/// from parts that collide. Groups pads and bodies once, for many pairs.
class StackedParts {
 public:
  StackedParts(const BoardModel& board, const std::vector<PartBody>& bodies);

  /// For two parts whose boxes come close: true when their pads keep twice the
  /// margin and their bodies do not meet in height. A part without a body only
  /// counts when it is a test point.
  bool is_stacked_pair(NameId a, NameId b, double margin) const;

 private:
  struct Part {
    std::vector<Box> pads;
    std::vector<PartBody> bodies;  // of a test point without one, a flat one
  };

  ByName<Part> parts_;
};

}  // namespace eda
