#include "eda-checks/base/part_places.h"

#include <algorithm>

#include "core/base/json.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/parts.h"

namespace eda {
namespace {

constexpr double kTouching = 0.15;   // mm; bodies that lie so deep in each other stand side by side
constexpr double kOnBoard = 0.3;     // mm; a body that begins higher leaves room for pads below it
constexpr double kAnyHeight = 1000;  // mm; of a body that is only drawn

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
  std::vector<bool> in_3d(places_.size());
  for (std::size_t ref = 0; ref < places_.size(); ++ref) in_3d[ref] = !places_[ref].bodies.empty();
  for (const DrawnBody& body : board.drawn_bodies)
    if (body.ref > 0 && !in_3d[static_cast<std::size_t>(body.ref)])
      places_[static_cast<std::size_t>(body.ref)].bodies.push_back(drawn_body(body.ring));
  std::vector<double> turns(places_.size());
  for (const Component& component : board.components) {
    if (component.ref <= 0) continue;
    const auto ref = static_cast<std::size_t>(component.ref);
    turns[ref] = component.bottom ? -component.rotation : component.rotation;
    if (!component.soldered) pads[ref].clear();  // copper of the board itself has no body
  }
  for (std::size_t ref = 1; ref < places_.size(); ++ref)
    if (places_[ref].bodies.empty() && !pads[ref].empty())
      places_[ref].bodies.push_back(drawn_body(ring_round_pads(pads[ref], turns[ref])));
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
  }
  return boxes;
}

Json meeting_parts(const BoardModel& board) {
  const std::vector<PartBody> none;
  const PartPlaces places(board, none);
  std::vector<std::pair<const Component*, Box>> parts;
  for (const Component& component : board.components) {
    Box all = kNoBox;
    for (const Box& box : places.boxes(component.ref)) all = joined(all, box);
    if (component.fitted && component.soldered && all.x0 <= all.x1) parts.emplace_back(&component, all);
  }
  std::ranges::stable_sort(
      parts, [&](const auto& a, const auto& b) { return designator_less(board.ref(*a.first), board.ref(*b.first)); });
  Json pairs = Json::array();
  for (std::size_t i = 0; i < parts.size(); ++i)
    for (std::size_t k = i + 1; k < parts.size(); ++k) {
      const auto& [a, box_a] = parts[i];
      const auto& [b, box_b] = parts[k];
      if (a->bottom == b->bottom && rects_overlap(box_a, box_b) && places.meet(a->ref, b->ref))
        pairs.push_back(Json::array({board.ref(*a), board.ref(*b)}));
    }
  return pairs;
}

}  // namespace eda
