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
  PartBody body{{}, std::move(ring), {}, 0, kAnyHeight, false, 0};
  body.box = ring_bounds(body.corners);
  return body;
}

/// The box round all pads, turned as the part is.
Ring ring_round_pads(const std::vector<const Pad*>& pads, double turn) {
  Ring corners;
  for (const Pad* pad : pads)
    for (const Point corner : box_corners({-pad->size_x / 2, -pad->size_y / 2, pad->size_x / 2, pad->size_y / 2})) {
      const Point at = turned(corner, pad->rotation);
      corners.push_back(turned({at.x + pad->at.x, at.y + pad->at.y}, -turn));
    }
  Ring ring;
  for (const Point corner : box_corners(ring_bounds(corners))) ring.push_back(turned(corner, turn));
  return ring;
}

bool heights_meet(const PartBody& a, const PartBody& b) { return min_number(a.z1, b.z1) > max_number(a.z0, b.z0); }

bool covers(const PartBody& body, const CopperShape& pad) {
  if (body.z0 >= kOnBoard || !rects_overlap(body.box, shape_bbox(pad))) return false;
  const Box box = shape_bbox(pad);
  const PlanRelation plan = body_plan_relation(body, {{}, {}, box, 0, 0, false, 0});
  return plan.overlap && plan.mm > kTouching && point_in_polygon(box.center(), body.corners);
}

/// The middle of a part's pads, and the side that they are on.
struct PartMiddle {
  Point at;
  bool bottom;
};

/// Such a line is drawn for all that stands in it, as a module's own edge is, and such pads stand round it: a box that
/// holds half of the other parts is nobody's body.
bool holds_the_others(const Box& box, const std::vector<std::optional<PartMiddle>>& middles, std::size_t part) {
  std::size_t others = 0, held = 0;
  for (std::size_t ref = 0; ref < middles.size(); ++ref) {
    if (ref == part || !middles[ref] || !middles[part] || middles[ref]->bottom != middles[part]->bottom) continue;
    const Point at = middles[ref]->at;
    ++others;
    held += at.x > box.x0 && at.x < box.x1 && at.y > box.y0 && at.y < box.y1;
  }
  return held >= kLeastHeld && 2 * held >= others;
}

}  // namespace

PartPlaces::PartPlaces(const BoardModel& board, const std::vector<PartBody>& bodies)
    : places_(static_cast<std::size_t>(board.refs.size())) {
  std::vector<std::vector<const Pad*>> pads(places_.size());
  for (const Pad& pad : board.pads) {
    if (pad.ref <= 0) continue;
    pads[static_cast<std::size_t>(pad.ref)].push_back(&pad);
    places_[static_cast<std::size_t>(pad.ref)].pads.push_back(pad_copper_shape(pad));
  }
  const auto extras = footprint_extras(board);
  for (std::size_t ref = 1; ref < places_.size(); ++ref)
    if (!places_[ref].pads.empty()) std::ranges::copy(extras[ref], std::back_inserter(places_[ref].pads));
  for (PartBody body : bodies) {
    if (body.corners.empty()) {
      const auto corners = box_corners(body.box);
      body.corners.assign(corners.begin(), corners.end());
    }
    if (const NameId ref = board.refs.find(body.ref); ref > 0)
      places_[static_cast<std::size_t>(ref)].bodies.push_back(std::move(body));
  }
  std::vector<double> turns(places_.size());
  std::vector<bool> on_bottom(places_.size());
  for (const Component& component : board.components) {
    if (component.ref <= 0) continue;
    const auto ref = static_cast<std::size_t>(component.ref);
    turns[ref] = component.bottom ? -component.rotation : component.rotation;
    on_bottom[ref] = component.bottom;
    if (!component.soldered) pads[ref].clear();  // copper of the board itself has no body
  }
  std::vector<std::optional<PartMiddle>> middles(places_.size());
  for (std::size_t ref = 1; ref < places_.size(); ++ref)
    if (!pads[ref].empty())
      middles[ref] = {ring_bounds(ring_round_pads(pads[ref], turns[ref])).center(), on_bottom[ref]};
  std::vector<bool> in_3d(places_.size());
  for (std::size_t ref = 0; ref < places_.size(); ++ref) in_3d[ref] = !places_[ref].bodies.empty();
  const auto add_drawn = [&](std::size_t ref, const Ring& ring) {
    if (!in_3d[ref] && !holds_the_others(ring_bounds(ring), middles, ref))
      places_[ref].bodies.push_back(drawn_body(ring));
  };
  for (const DrawnBody& body : board.drawn_bodies)
    if (body.ref > 0) add_drawn(static_cast<std::size_t>(body.ref), body.ring);
  for (std::size_t ref = 1; ref < places_.size(); ++ref) {
    if (pads[ref].empty()) continue;
    const Ring round_pads = ring_round_pads(pads[ref], turns[ref]);
    if (places_[ref].bodies.empty()) add_drawn(ref, round_pads);
    if (const Box box = ring_bounds(round_pads); !holds_the_others(box, middles, ref)) places_[ref].round_pads = box;
  }
}

const PartPlaces::Place* PartPlaces::find(NameId part) const {
  return part > 0 && static_cast<std::size_t>(part) < places_.size() ? &places_[static_cast<std::size_t>(part)]
                                                                     : nullptr;
}

bool PartPlaces::meet(NameId a, NameId b) const {
  const Place *one = find(a), *other = find(b);
  if (!one || !other) return false;
  for (const PartBody& body : one->bodies)
    for (const PartBody& another : other->bodies) {
      if (!rects_overlap(body.box, another.box) || !heights_meet(body, another)) continue;
      const PlanRelation plan = body_plan_relation(body, another);
      if (plan.overlap && plan.mm > kTouching) return true;
    }
  const auto stands_on = [](const Place& above, const Place& below) {
    return std::ranges::any_of(above.bodies, [&](const PartBody& body) {
      return std::ranges::any_of(below.pads, [&](const CopperShape& pad) { return covers(body, pad); });
    });
  };
  if (stands_on(*one, *other) || stands_on(*other, *one)) return true;
  return std::ranges::any_of(one->pads, [&](const CopperShape& pad) {
    return std::ranges::any_of(other->pads, [&](const CopperShape& another) {
      return rects_overlap(shape_bbox(pad), shape_bbox(another)) && !(shape_gap(pad, another) > 0);
    });
  });
}

std::vector<Box> PartPlaces::boxes(NameId part) const {
  std::vector<Box> boxes;
  if (const Place* place = find(part)) {
    for (const CopperShape& pad : place->pads) boxes.push_back(shape_bbox(pad));
    for (const PartBody& body : place->bodies) boxes.push_back(body.box);
    if (place->round_pads) boxes.push_back(*place->round_pads);
  }
  return boxes;
}

Json parts_on_one_place(const BoardModel& board) {
  struct Land {
    const Component* part;
    std::vector<const Pad*> pads;
    Box box = kNoBox;
  };
  std::vector<Land> lands;
  for (const Component& component : board.components)
    if (component.fitted && component.soldered) lands.push_back({&component, {}});
  std::ranges::stable_sort(
      lands, [&](const Land& a, const Land& b) { return designator_less(board.ref(*a.part), board.ref(*b.part)); });
  for (Land& land : lands)
    for (const Pad& pad : board.pads)
      if (pad.ref == land.part->ref && has_copper(pad)) {
        land.pads.push_back(&pad);
        land.box = joined(land.box, pad_bounds(pad));
      }
  const auto touch = [](const Pad* a, const Pad* b) {
    return ((a->on_top && b->on_top) || (a->on_bottom && b->on_bottom)) &&
           rects_overlap(pad_bounds(*a), pad_bounds(*b)) &&
           !(shape_gap(pad_copper_shape(*a), pad_copper_shape(*b)) > 0);
  };
  Json pairs = Json::array();
  for (auto a = lands.begin(); a != lands.end(); ++a)
    for (auto b = a + 1; b != lands.end(); ++b)
      if (rects_overlap(a->box, b->box) && std::ranges::any_of(a->pads, [&](const Pad* pad) {
            return std::ranges::any_of(b->pads, [&](const Pad* other) { return touch(pad, other); });
          }))
        pairs.push_back(Json::array({board.ref(*a->part), board.ref(*b->part)}));
  return pairs;
}

}  // namespace eda
