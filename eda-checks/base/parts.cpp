/*
 * Gathers what belongs to each part, namely pads, further footprint copper, holes and bodies, and
 * works out where it lies now or would lie in another pose. Planners look a part up in the map and
 * try poses on it; the trial functions return new values and leave the part as it is. Other
 * functions reduce parts to boxes, list the pads that parts of the other side bring to a side, and
 * tell whether two parts can stand one above the other. Lists by name number keep slot 0 for
 * whatever has no name in the table.
 */
#include "eda-checks/base/parts.h"

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/designators.h"

namespace eda {

// The map holds pointers to pads, so the pads must outlive it. Of components with the same
// designator the last one stays.
PartMap build_part_map(const BoardModel& board, const CheckInput& input) {
  const auto pads = pads_by_ref(board);
  const auto extras = footprint_extras(board);
  PartMap parts;
  for (const Component& component : board.components) {
    if (component.ref <= 0) continue;
    parts[board.ref(component)] = {.ref = component.ref,
                                   .pose = {component.at.x, component.at.y, component.rotation},
                                   .bottom = component.bottom,
                                   .pads = pads[component.ref],
                                   .beside = extras[component.ref]};
  }
  // Without readable bodies the map is still built, only with empty body lists; bodies of parts
  // that aren't in the map are dropped.
  for (const PartBody& body : read_bodies(input).value_or(std::vector<PartBody>())) {
    if (const auto part = parts.find(body.ref); part != parts.end()) part->second.bodies.push_back(body.box);
  }
  return parts;
}

// The exact spelling wins, so r1 and R1 can both be reached; otherwise the first match in any
// letter case, or end() if there is none.
PartMap::const_iterator find_part(const PartMap& parts, std::string_view ref) {
  if (const auto exact = parts.find(ref); exact != parts.end()) return exact;
  return std::ranges::find_if(parts, [&](const auto& part) { return ascii_iequals(part.first, ref); });
}

// A part on the bottom is seen mirrored, so turning it from 0 to 90 degrees turns its copper by
// -90 on the board.
double board_turn(const PlacedPart& part, double rotation) {
  const double turn = rotation - part.pose.rotation;
  return part.bottom ? -turn : turn;
}

// `p` is where the point lies now, not an offset. With the part at (10, 10) and rotation 0, the
// point (12, 10) goes to (18, 20) for the pose (20, 20, 180).
Point move_with_part(const PlacedPart& part, Point p, const Pose& pose) {
  const Point offset = turned({p.x - part.pose.x, p.y - part.pose.y}, board_turn(part, pose.rotation));
  return {offset.x + pose.x, offset.y + pose.y};
}

Pad moved_pad(const PlacedPart& part, const Pad& pad, const Pose& pose) {
  Pad moved = pad;
  moved.at = move_with_part(part, pad.at, pose);
  // A pad's rotation is measured on the board and already includes the part's, so only the change
  // is added.
  moved.rotation = board_turn(part, pose.rotation) + pad.rotation;
  for (Point& p : moved.copper_points) p = move_with_part(part, p, pose);
  return moved;
}

Point pad_offset_at(const PlacedPart& part, const Pad& pad, double rotation) {
  // With the part's origin put at (0, 0), the moved point is the offset itself.
  return move_with_part(part, pad.at, {0, 0, rotation});
}

namespace {

/// The bounds of the part's points when it moves to `pose`.
Box moved_bounds(const PlacedPart& part, const Ring& points, const Pose& pose) {
  Box box = kNoBox;
  for (const Point p : points) box = joined(box, move_with_part(part, p, pose));
  return box;
}

}  // namespace

std::optional<Box> part_box_at(const PlacedPart& part, const Pose& pose) {
  // Copper beside the pads isn't enough for a box: a part needs a pad or a body.
  if (part.pads.empty() && part.bodies.empty()) return std::nullopt;
  Box box = kNoBox;
  for (const Pad* pad : part.pads) {
    const double rotation = board_turn(part, pose.rotation) + pad->rotation;
    // The pad's rectangle is turned afresh, as turning its present bounds would make the box too
    // large at slanted angles.
    box = joined(box, turned_rect_bounds(move_with_part(part, pad->at, pose), pad->size_x, pad->size_y, rotation));
    box = joined(box, moved_bounds(part, pad->copper_points, pose));
  }
  for (const CopperShape& shape : part.beside) {
    const Ring points = shape.is_polygon ? shape.ring : Ring{shape.a, shape.b};
    // The points are moved first and the half width added afterwards, since it reaches equally far
    // in each direction.
    box = joined(box, moved_bounds(part, points, pose).grown(shape.half_width));
  }
  // Bodies are kept as upright boxes, so a slanted turn widens them: 2 by 2 mm turned by 45
  // degrees takes 2.83 by 2.83.
  for (const Box& body : part.bodies) box = joined(box, moved_bounds(part, box_ring(body), pose));
  return box;
}

std::vector<PartBox> part_boxes(const BoardModel& board, const std::vector<PartBody>& bodies) {
  ByName<PartBox> by_ref(board.refs);
  for (const Component& component : board.components) by_ref[component.ref].bottom = component.bottom;
  for (const PartBody& body : bodies) {
    // A body whose designator the table lacks lands in slot 0, which the loop below never reads.
    Box& box = by_ref[board.refs.find(body.ref)].box;
    box = joined(box, body.box);
  }
  const auto pads = pads_by_ref(board);
  const auto extras = footprint_extras(board);
  std::vector<PartBox> parts;
  for (NameId ref = 1; ref < board.refs.size(); ++ref) {
    // A part without pads gets no box, even if it has a body.
    if (pads[ref].empty()) continue;
    PartBox& part = parts.emplace_back(by_ref[ref]);
    part.ref = ref;
    for (const Pad* pad : pads[ref]) part.box = joined(part.box, pad_bounds(*pad));
    for (const CopperShape& shape : extras[ref]) part.box = joined(part.box, shape_bbox(shape));
  }
  // Plain text order, in which R10 comes before R2.
  std::ranges::sort(parts, {}, [&](const PartBox& part) { return std::string_view(board.refs.text(part.ref)); });
  return parts;
}

ByName<std::vector<CopperShape>> footprint_extras(const BoardModel& board) {
  ByName<std::vector<CopperShape>> extras(board.refs);
  using Kind = CopperPiece::Kind;
  for (const CopperPiece& piece : board_copper(board, {Kind::kTrack, Kind::kArc, Kind::kDrawn}))
    if (piece.part > 0) extras[piece.part].push_back(piece.shape);
  // Holes have no copper, so each stands in as a disc of its drill's radius.
  for (const Pad& hole : board.part_holes) extras[hole.ref].push_back(CopperShape::disc(hole.at, hole.drill / 2));
  return extras;
}

std::vector<Box> pads_from_elsewhere(const BoardModel& board, bool bottom, NameId except) {
  // char and not bool, because a vector of bool has no elements that operator[] could refer to.
  ByName<char> on_side(board.refs);
  for (const Component& component : board.components) on_side[component.ref] = component.bottom == bottom;
  // Pads without a part always count, and those of `except` never do. A part without a component
  // record counts as being on the other side.
  const auto is_elsewhere = [&](NameId ref) { return ref <= 0 || (ref != except && !on_side[ref]); };
  std::vector<Box> pads;
  for (const Pad& pad : board.pads) {
    // Through pads count for both sides, as they come out on the side where their part isn't.
    if ((!is_through_pad(pad) && !pad_on_side(pad, bottom)) || !is_elsewhere(pad.ref)) continue;
    // A drill wider than the copper still takes its full room.
    const double width = max_number(pad.size_x, pad.drill), height = max_number(pad.size_y, pad.drill);
    pads.push_back(joined(turned_rect_bounds(pad.at, width, height, pad.rotation), ring_bounds(pad.copper_points)));
  }
  for (const Pad& hole : board.part_holes) {
    if (is_elsewhere(hole.ref)) pads.push_back(pad_rect_bounds(hole));
  }
  // If the board lacks this layer, `find` gives a number that no record has, and no piece matches.
  const NameId layer = board.layers.find(bottom ? "B.Cu" : "F.Cu");
  using Kind = CopperPiece::Kind;
  for (const CopperPiece& piece : board_copper(board, {Kind::kTrack, Kind::kArc, Kind::kDrawn})) {
    if (piece.part > 0 && piece.layer == layer && is_elsewhere(piece.part)) pads.push_back(shape_bbox(piece.shape));
  }
  return pads;
}

namespace {

/// Whether the part is flat, as a test point is, and the other one reaches down to it.
bool is_flat_below(const PartBody& part, const PartBody& other) { return part.z0 == part.z1 && other.z0 <= part.z0; }

// A flat part has no height that could overlap, so a body that starts at or below its level counts
// as meeting it; one that starts 1 mm above doesn't.
bool heights_meet(const PartBody& a, const PartBody& b) {
  return heights_overlap(a, b) || is_flat_below(a, b) || is_flat_below(b, a);
}

/// A drilled one holds a pin, which nobody knows the height of.
bool is_flat_test_point(std::string_view ref, const std::vector<const Pad*>& pads) {
  return designator_prefix(ref) == "TP" && std::ranges::none_of(pads, [](const Pad* pad) { return pad->drill > 0; });
}

}  // namespace

StackedParts::StackedParts(const BoardModel& board, const std::vector<PartBody>& bodies) : parts_(board.refs) {
  for (const PartBody& body : bodies) parts_[board.refs.find(body.ref)].bodies.push_back(body);
  const auto pads = pads_by_ref(board);
  const auto extras = footprint_extras(board);
  for (NameId ref = 1; ref < board.refs.size(); ++ref) {
    if (pads[ref].empty()) continue;
    Part& part = parts_[ref];
    for (const Pad* pad : pads[ref]) part.pads.push_back(pad_bounds(*pad));
    for (const CopperShape& shape : extras[ref]) part.pads.push_back(shape_bbox(shape));
    const std::string& name = board.refs.text(ref);
    if (!part.bodies.empty() || !is_flat_test_point(name, pads[ref])) continue;
    Box box = kNoBox;
    for (const Box& pad : part.pads) box = joined(box, pad);
    part.bodies.push_back({.ref = name, .box = box});
  }
}

bool StackedParts::is_stacked_pair(NameId a, NameId b, double margin) const {
  const Part &part_a = parts_[a], &part_b = parts_[b];
  if (part_a.pads.empty() || part_b.pads.empty()) return false;
  for (const Box& pad_a : part_a.pads) {
    for (const Box& pad_b : part_b.pads) {
      // Both boxes grow, so pads must be about twice the margin apart: with a margin of 0.1, a gap
      // of 0.15 mm is too small.
      if (rects_overlap(pad_a.grown(margin), pad_b.grown(margin))) return false;
    }
  }
  for (const PartBody& body_a : part_a.bodies) {
    for (const PartBody& body_b : part_b.bodies) {
      // Bodies at different heights may lie over each other; that is what makes a stack.
      if (!heights_meet(body_a, body_b)) continue;
      const PlanRelation plan = body_plan_relation(body_a, body_b);
      if (plan.overlap || plan.mm < 2 * margin) return false;
    }
  }
  // A part without a known body can't be shown to leave room, so the answer is no.
  return !part_a.bodies.empty() && !part_b.bodies.empty();
}

}  // namespace eda
