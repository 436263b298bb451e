#include "eda-checks/base/part_places.h"

#include <algorithm>

#include "core/base/json.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/parts.h"

namespace eda {
namespace {

constexpr double kTouching = 0.15;     // mm; bodies that lie so deep in each other stand side by side
constexpr double kOnBoard = 0.3;       // mm; a body that begins higher leaves room for pads below it
constexpr double kAnyHeight = 1000;    // mm; of a body that is only drawn
constexpr std::size_t kLeastHeld = 3;  // parts; fewer can stand on a body by mistake

PartBody drawn_body(Ring ring) {
  const Box box = ring_bounds(ring);
  return {.corners = std::move(ring), .box = box, .z1 = kAnyHeight};
}

/// The box round all pads, turned as the part is.
Ring ring_round_pads(const std::vector<const Pad*>& pads, double turn) {
  Ring corners;
  for (const Pad* pad : pads)
    for (const Point corner : turned_rect(pad->at, pad->size_x, pad->size_y, pad->rotation))
      corners.push_back(turned(corner, -turn));
  Ring ring;
  for (const Point corner : box_ring(ring_bounds(corners))) ring.push_back(turned(corner, turn));
  return ring;
}

bool covers(const PartBody& body, const CopperShape& pad) {
  if (body.z0 >= kOnBoard || !rects_overlap(body.box, shape_bbox(pad))) return false;
  const Box box = shape_bbox(pad);
  const PlanRelation plan = body_plan_relation(body, {.box = box});
  return plan.overlap && plan.mm > kTouching && point_in_polygon(box.center(), body.corners);
}

/// What a part's pads tell of it.
struct PadField {
  Ring ring;  // round all of them; empty without pads
  Point middle;
  bool bottom = false;
};

/// The pads of the board's own copper, such as fiducials, tell of no part.
ByName<PadField> pad_fields(const BoardModel& board) {
  const auto pads = pads_by_ref(board);
  ByName<Component> components(board.refs);  // what has no record lies upright on top
  for (const Component& component : board.components) components[component.ref] = component;
  ByName<PadField> fields(board.refs);
  for (NameId ref = 1; ref < board.refs.size(); ++ref) {
    const Component& component = components[ref];
    if (pads[ref].empty() || !component.soldered) continue;
    const double turn = component.bottom ? -component.rotation : component.rotation;
    const Ring ring = ring_round_pads(pads[ref], turn);
    fields[ref] = {ring, ring_bounds(ring).center(), component.bottom};
  }
  return fields;
}

/// Whether at least half of the other parts on its side stand in the box. Then it is no part's body: a module's edge is
/// drawn round all that stands on the module, and so are its pads.
bool holds_the_others(const Box& box, const ByName<PadField>& fields, const PadField& part) {
  if (part.ring.empty()) return false;
  std::size_t others = 0, held = 0;
  for (const PadField& other : fields) {
    if (&other == &part || other.ring.empty() || other.bottom != part.bottom) continue;
    const Point at = other.middle;
    ++others;
    if (at.x > box.x0 && at.x < box.x1 && at.y > box.y0 && at.y < box.y1) ++held;
  }
  return held >= kLeastHeld && 2 * held >= others;
}

using Shapes = std::vector<CopperShape>;
using Bodies = std::vector<PartBody>;

/// The pads, and what else the footprints of parts with pads have.
ByName<Shapes> footprint_shapes(const BoardModel& board) {
  const auto pads = pads_by_ref(board);
  ByName<Shapes> shapes = footprint_extras(board);
  for (NameId ref = 1; ref < board.refs.size(); ++ref) {
    if (pads[ref].empty()) shapes[ref].clear();
    for (const Pad* pad : pads[ref]) shapes[ref].push_back(pad_copper_shape(*pad));
  }
  return shapes;
}

/// Each with its corners.
ByName<Bodies> bodies_in_3d(const BoardModel& board, const Bodies& bodies) {
  ByName<Bodies> by_part(board.refs);
  for (PartBody body : bodies) {
    if (body.corners.empty()) body.corners = box_ring(body.box);
    by_part[board.refs.find(body.ref)].push_back(std::move(body));
  }
  return by_part;
}

ByName<Bodies> drawn_bodies(const BoardModel& board, const ByName<PadField>& fields) {
  ByName<Bodies> by_part(board.refs);
  for (const DrawnBody& body : board.drawn_bodies)
    if (!holds_the_others(ring_bounds(body.ring), fields, fields[body.ref]))
      by_part[body.ref].push_back(drawn_body(body.ring));
  return by_part;
}

bool bodies_meet(const PartBody& a, const PartBody& b) {
  if (!rects_overlap(a.box, b.box) || !heights_overlap(a, b)) return false;
  const PlanRelation plan = body_plan_relation(a, b);
  return plan.overlap && plan.mm > kTouching;
}

bool shapes_touch(const CopperShape& a, const CopperShape& b) {
  return rects_overlap(shape_bbox(a), shape_bbox(b)) && !(shape_gap(a, b) > 0);
}

/// Whether `test` holds for any one of the first list with any one of the second.
template <typename A, typename B, typename Test>
bool any_pair(const std::vector<A>& first, const std::vector<B>& second, Test test) {
  return std::ranges::any_of(
      first, [&](const A& a) { return std::ranges::any_of(second, [&](const B& b) { return test(a, b); }); });
}

}  // namespace

PartPlaces::PartPlaces(const BoardModel& board, const std::vector<PartBody>& bodies) : places_(board.refs) {
  const ByName<PadField> fields = pad_fields(board);
  const ByName<Shapes> shapes = footprint_shapes(board);
  const ByName<Bodies> in_3d = bodies_in_3d(board, bodies), drawn = drawn_bodies(board, fields);
  for (NameId ref = 1; ref < board.refs.size(); ++ref) {
    Place& place = places_[ref];
    place.pads = shapes[ref];
    place.bodies = in_3d[ref].empty() ? drawn[ref] : in_3d[ref];
    const Ring& round_pads = fields[ref].ring;
    const Box box = ring_bounds(round_pads);
    if (!round_pads.empty() && !holds_the_others(box, fields, fields[ref])) {
      place.round_pads = box;
      if (place.bodies.empty()) place.bodies.push_back(drawn_body(round_pads));
    }
    for (const CopperShape& pad : place.pads) place.box = joined(place.box, shape_bbox(pad));
    for (const PartBody& body : place.bodies) place.box = joined(place.box, body.box);
  }
}

bool PartPlaces::meet(NameId a, NameId b) const {
  const Place &one = places_[a], &other = places_[b];
  return rects_overlap(one.box, other.box) &&
         (any_pair(one.bodies, other.bodies, bodies_meet) || any_pair(one.bodies, other.pads, covers) ||
          any_pair(other.bodies, one.pads, covers) || any_pair(one.pads, other.pads, shapes_touch));
}

std::vector<Box> PartPlaces::boxes(NameId part) const {
  const Place& place = places_[part];
  std::vector<Box> boxes;
  for (const CopperShape& pad : place.pads) boxes.push_back(shape_bbox(pad));
  for (const PartBody& body : place.bodies) boxes.push_back(body.box);
  if (place.round_pads) boxes.push_back(*place.round_pads);
  return boxes;
}

namespace {

/// Where a part is soldered.
struct Land {
  std::string ref;
  std::vector<const Pad*> pads;
  Box box;  // round the pads
};

/// Of all parts that are bought, in designator order.
std::vector<Land> lands_of(const BoardModel& board) {
  const auto pads = pads_by_ref(board);
  std::vector<Land> lands;
  for (const Component& component : board.components) {
    if (!component.bought) continue;
    Land land{board.ref(component), pads[component.ref], kNoBox};
    std::erase_if(land.pads, [](const Pad* pad) { return !has_copper(*pad); });
    for (const Pad* pad : land.pads) land.box = joined(land.box, pad_bounds(*pad));
    lands.push_back(std::move(land));
  }
  std::ranges::stable_sort(lands, designator_less, &Land::ref);
  return lands;
}

bool pads_touch(const Pad* a, const Pad* b) {
  const bool on_one_side = (a->on_top && b->on_top) || (a->on_bottom && b->on_bottom);
  return on_one_side && rects_overlap(pad_bounds(*a), pad_bounds(*b)) &&
         !(shape_gap(pad_copper_shape(*a), pad_copper_shape(*b)) > 0);
}

}  // namespace

Json parts_on_one_place(const BoardModel& board) {
  const std::vector<Land> lands = lands_of(board);
  Json pairs = Json::array();
  for (auto a = lands.begin(); a != lands.end(); ++a) {
    for (auto b = a + 1; b != lands.end(); ++b) {
      if (rects_overlap(a->box, b->box) && any_pair(a->pads, b->pads, pads_touch))
        pairs.push_back(Json::array({a->ref, b->ref}));
    }
  }
  return pairs;
}

}  // namespace eda
