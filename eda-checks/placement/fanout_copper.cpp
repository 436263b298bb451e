/*
 * Measures planned vias and stubs against the copper on the board and against one another, and
 * gives the planner the facts it needs beforehand: which holes exist and which pads are already
 * reached. The review takes the finished list of pieces and fills one result in four passes:
 * nearest foreign pad, conflicts with board copper, conflicts within the plan, and pours that are
 * run into. Pieces of the same net are never compared. A via counts on all layers, with its inner
 * ring where inner layers matter, and a stub on the part's side alone.
 */
#include "eda-checks/placement/fanout_copper.h"

#include <algorithm>

#include "eda-checks/base/answers.h"

namespace eda {
namespace {

// kTouching decides whether copper counts as joined; kRounding keeps a gap equal to the clearance
// from being a conflict.
constexpr double kTouching = 1e-6, kRounding = 1e-9;

/// What planned copper comes too close to, in the answer's words.
Json conflict(const PlannedPiece& piece, std::initializer_list<Json::Member> with, double gap) {
  Json record = Json::object({{"from", piece.from}, {"what", piece.is_via ? "via" : "stub"}});
  for (const auto& [key, value] : with) record.set(key, value);
  record.set("gapMm", round_mm(gap));
  return record;
}

// Pads do not get here, as conflict_with() words them itself; the default is left for tracks.
const char* kind_name(const CopperPiece& piece) {
  switch (piece.kind) {
    case CopperPiece::kVia: return "via";
    case CopperPiece::kArc: return "arc";
    case CopperPiece::kDrawn: return "copper";
    default: return "track";
  }
}

class FanoutReviewer {
 public:
  FanoutReviewer(const std::vector<PlannedPiece>& planned, const ViaRings& rings, const CopperIndex& copper,
                 const BoardModel& board, const std::string& side)
      : planned_(planned),
        rings_(rings),
        copper_(copper),
        board_(board),
        side_(side),
        side_layer_(board.layers.find(side)) {}

  // Moves the result out, so a reviewer serves for one call.
  FanoutReview review() {
    find_least_via_to_pad();
    for (const PlannedPiece& piece : planned_) compare_with_copper(piece);
    compare_planned_pieces();
    find_crossed_pours();
    return std::move(review_);
  }

 private:
  void find_least_via_to_pad() {
    for (const Pad& pad : board_.pads) {
      const CopperShape shape = pad_copper_shape(pad);
      const Box bounds = shape_bbox(shape);
      for (const PlannedPiece& piece : planned_) {
        if (!piece.is_via || pad.net == piece.net) continue;
        // The gap between bounding boxes is never larger than the gap between the shapes, so a pad
        // whose box is no nearer than the best so far can be passed over without the exact
        // measurement.
        if (rect_gap(shape_bbox(piece.shape), bounds) >= review_.least_via_to_pad.value_or(kFarAway)) continue;
        const double gap = shape_gap(piece.shape, shape);
        review_.least_via_to_pad = min_number(gap, review_.least_via_to_pad.value_or(gap));
      }
    }
  }

  static NewCopper new_copper(const PlannedPiece& piece) {
    return {piece.is_via ? CopperKind::via : CopperKind::wire, piece.net, 2 * piece.shape.half_width};
  }

  /// An arc or an area comes in several pieces, one after the other: it is one conflict, where it is nearest.
  void compare_with_copper(const PlannedPiece& piece) {
    struct TooClose {
      const CopperPiece* copper;
      double gap;
    };
    std::vector<TooClose> found;
    // Grown far enough to reach whatever could conflict: with a 0.15 mm stub, a 0.45 mm inner ring
    // and a widest clearance of 0.2, by 0.225 + 0.2 = 0.425 mm on each side.
    const Box area = segment_box(piece.shape.a, piece.shape.b)
                         .grown(max_number(piece.shape.half_width, rings_.inner / 2) + copper_.clearances().widest());
    for (const CopperPiece* other : copper_.near(piece.is_via ? kEveryLayer : side_layer_, area)) {
      if (other->net == piece.net) continue;
      const double gap = gap_between(piece, *other);
      if (!(gap < copper_.apart(new_copper(piece), *other) - kRounding)) continue;
      // Looks at the last find alone, so it relies on the index returning the pieces of one record
      // next to each other; otherwise one arc would be listed several times.
      if (found.empty() || found.back().copper->record != other->record) {
        found.push_back({other, gap});
      } else if (gap < found.back().gap) {
        found.back() = {other, gap};
      }
    }
    for (const auto& [copper, gap] : found) review_.conflicts.push_back(conflict_with(piece, *copper, gap));
  }

  double gap_between(const PlannedPiece& piece, const CopperPiece& other) const {
    const std::string& layer = other.layer == kEveryLayer ? "" : board_.layers.text(other.layer);
    // A via has its inner diameter on inner layers and its planned outline elsewhere. Copper on
    // every layer has no layer name here and is measured against the outline.
    if (!piece.is_via || !inner_layer_number(layer)) return shape_gap(piece.shape, other.shape);
    return shape_gap(CopperShape::disc(piece.shape.a, rings_.inner / 2), other.shape);
  }

  Json conflict_with(const PlannedPiece& piece, const CopperPiece& other, double gap) const {
    if (other.kind == CopperPiece::kPad) {
      const Pad& pad = static_cast<const Pad&>(*other.record);
      return conflict(piece, {{"with", "pad"}, {"pad", pad_label(board_, pad)}, {"padNet", (*pad.json)["net"]}}, gap);
    }
    return conflict(piece,
                    {{"with", kind_name(other)},
                     {"net", board_.nets.text(other.net)},
                     {"layer", other.kind == CopperPiece::kVia ? "every" : board_.layers.text(other.layer)},
                     {"near", point_pair(shape_bbox(other.shape).center())}},
                    gap);
  }

  /// Every two pieces meet: a via on all layers, stubs on the part's side.
  void compare_planned_pieces() {
    const BoxIndex index(planned_, [](const PlannedPiece& piece) { return shape_bbox(piece.shape); });
    for (std::size_t i = 0; i < planned_.size(); ++i) {
      const PlannedPiece& piece = planned_[i];
      for (const std::size_t k :
           index.near(shape_bbox(piece.shape).grown(copper_.clearances().widest() + rings_.inner))) {
        const PlannedPiece& other = planned_[k];
        // Takes each pair once and leaves out the piece itself.
        if (k <= i || other.net == piece.net) continue;
        // Two vias also face each other on inner layers, where each ring is wider by half of inner
        // - outer. With rings of 0.45 and 0.6 mm and centres 0.8 mm apart, the gap is 0.35 - 0.15
        // = 0.2 mm. Overlapping pieces would come out negative and are reported as 0.
        const double widening = piece.is_via && other.is_via ? rings_.inner - rings_.outer : 0;
        const double gap = max_number(shape_gap(piece.shape, other.shape) - widening, 0);
        const NewCopper one = new_copper(piece), two = new_copper(other);
        if (!(gap < copper_.clearances().between(one.kind, one.net, two.kind, two.net) - kRounding)) continue;
        review_.conflicts.push_back(conflict(piece,
                                             {{"with", other.is_via ? "via" : "stub"},
                                              {"net", board_.nets.text(other.net)},
                                              {"layer", other.is_via ? "every" : side_},
                                              {"near", point_pair(shape_bbox(other.shape).center())}},
                                             gap));
      }
    }
  }

  void find_crossed_pours() {
    std::vector<std::pair<NameId, NameId>> found;
    for (const Polygon& pour : board_.polygons) {
      const std::pair key(pour.net, pour.layer);
      // One record per net and layer is enough. A pair is noted once it is crossed, so a second
      // pour of that net and layer is still tested when the first was missed.
      if (pour.net <= 0 || pour.points.size() < 3 || std::ranges::find(found, key) != found.end()) continue;
      const CopperShape shape = CopperShape::polygon(pour.points);
      const Box bounds = shape_bbox(shape);
      const bool is_crossed = std::ranges::any_of(planned_, [&](const PlannedPiece& piece) {
        return piece.net != pour.net && (piece.is_via || pour.layer == side_layer_) &&
               rect_gap(shape_bbox(piece.shape), bounds) <= kRounding && shape_gap(piece.shape, shape) <= kRounding;
      });
      if (!is_crossed) continue;
      found.push_back(key);
      review_.crossed_pours.push_back(Json::object({{"net", board_.net(pour)}, {"layer", board_.layer(pour)}}));
    }
  }

  const std::vector<PlannedPiece>& planned_;
  const ViaRings& rings_;
  const CopperIndex& copper_;
  const BoardModel& board_;
  const std::string& side_;
  NameId side_layer_;
  FanoutReview review_;
};

}  // namespace

std::vector<HoleDisc> collect_hole_discs(const BoardModel& board) {
  std::vector<HoleDisc> holes;
  for (const Via& via : board.vias) holes.push_back({via.at, via.size / 2});
  for (const Pad& pad : board.pads) {
    // Pads without a drill are no holes. The longer side gives the radius, so rotation does not
    // matter: a 1.6 by 2.0 mm pad with a 0.8 mm drill counts as 1.0 mm.
    if (pad.drill > 0) holes.push_back({pad.at, max_number(max_number(pad.size_x, pad.size_y), pad.drill) / 2});
  }
  return holes;
}

bool is_pad_routed(const Pad& pad, NameId side_layer, const CopperIndex& copper) {
  const CopperShape shape = pad_copper_shape(pad);
  const auto near = copper.near(side_layer, shape_bbox(shape).grown(kTouching));
  return std::ranges::any_of(near, [&](const CopperPiece* piece) {
    // Copper that belongs to a part is left out, or the pad would find itself and always count as
    // routed.
    return piece->net == pad.net && piece->part <= 0 && shape_gap(shape, piece->shape) <= kTouching;
  });
}

FanoutReview review_fanout_plan(const std::vector<PlannedPiece>& planned, const ViaRings& rings,
                                const CopperIndex& copper, const BoardModel& board, const std::string& side_layer) {
  return FanoutReviewer(planned, rings, copper, board, side_layer).review();
}

}  // namespace eda
