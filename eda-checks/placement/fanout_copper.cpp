#include "eda-checks/placement/fanout_copper.h"

#include <algorithm>

#include "eda-checks/base/answers.h"

namespace eda {
namespace {

constexpr double kTouching = 1e-6, kRounding = 1e-9;

void add_arc_chords(const Arc& arc, std::vector<BoardPiece>& pieces) {
  const std::vector<Point> points = arc_points(arc);
  for (std::size_t k = 1; k < points.size(); ++k) {
    pieces.push_back({CopperShape::stadium(points[k - 1], points[k], arc.width / 2), arc.net, arc.layer, "arc"});
  }
}

std::vector<Box> bounds_of(const auto& pieces) {
  std::vector<Box> boxes;
  for (const auto& piece : pieces) boxes.push_back(shape_bbox(piece.shape));
  return boxes;
}

Json pad_conflict(const PlannedPiece& piece, const BoardModel& board, const Pad& pad, double gap) {
  return Json::object({{"from", piece.from},
                       {"what", piece.is_via ? "via" : "stub"},
                       {"with", "pad"},
                       {"pad", pad_label(board, pad)},
                       {"padNet", (*pad.json)["net"]},
                       {"gapMm", round_mm(gap)}});
}

/// `layer` is empty for copper on every layer.
Json copper_conflict(const PlannedPiece& piece, const char* with, const std::string& net, const std::string& layer,
                     const CopperShape& shape, double gap) {
  return Json::object({{"from", piece.from},
                       {"what", piece.is_via ? "via" : "stub"},
                       {"with", with},
                       {"net", net},
                       {"layer", layer.empty() ? "every" : layer},
                       {"near", point_pair(shape_bbox(shape).center())},
                       {"gapMm", round_mm(gap)}});
}

class FanoutReviewer {
 public:
  FanoutReviewer(const std::vector<PlannedPiece>& planned, const BoardPieces& copper, const BoardModel& board,
                 const std::string& side, double clearance)
      : planned_(planned),
        copper_(copper),
        board_(board),
        side_(side),
        side_layer_(board.layers.find(side)),
        limit_(clearance - kRounding) {}

  FanoutReview review() {
    std::vector<CopperShape> pads;
    std::vector<Box> pad_bounds;
    for (const Pad& pad : board_.pads) {
      pads.push_back(pad_copper_shape(pad));
      pad_bounds.push_back(shape_bbox(pads.back()));
    }
    for (const PlannedPiece& piece : planned_) {
      compare_with_pads(piece, pads, pad_bounds);
      compare_with_copper(piece);
    }
    compare_planned_pieces();
    find_crossed_pours();
    return std::move(review_);
  }

 private:
  void compare_with_pads(const PlannedPiece& piece, const std::vector<CopperShape>& pads,
                         const std::vector<Box>& bounds) {
    const Box own = shape_bbox(piece.shape);
    for (std::size_t i = 0; i < pads.size(); ++i) {
      const Pad& pad = board_.pads[i];
      if (pad.net == piece.net) continue;
      if (!piece.is_via && pad.layer != side_layer_ && !is_through_pad(pad)) continue;
      const double of_interest =
          piece.is_via ? max_number(limit_, review_.least_via_to_pad.value_or(kFarAway)) : limit_;
      if (rect_gap(own, bounds[i]) >= of_interest) continue;
      const double gap = shape_gap(piece.shape, pads[i]);
      if (piece.is_via) review_.least_via_to_pad = min_number(gap, review_.least_via_to_pad.value_or(gap));
      if (gap < limit_) review_.conflicts.push_back(pad_conflict(piece, board_, pad, gap));
    }
  }

  void compare_with_copper(const PlannedPiece& piece) {
    for (const int i : copper_.index.near(shape_bbox(piece.shape).grown(max_number(limit_, 0)))) {
      const BoardPiece& other = copper_.pieces[static_cast<std::size_t>(i)];
      if (other.net == piece.net || (!piece.is_via && other.layer > 0 && other.layer != side_layer_)) continue;
      const double gap = shape_gap(piece.shape, other.shape);
      if (!(gap < limit_)) continue;
      review_.conflicts.push_back(copper_conflict(piece, other.what, board_.nets.text(other.net),
                                                  board_.layers.text(other.layer), other.shape, gap));
    }
  }

  /// Every two pieces meet: a via on all layers, stubs on the part's side.
  void compare_planned_pieces() {
    const BoxIndex index(bounds_of(planned_));
    for (std::size_t i = 0; i < planned_.size(); ++i) {
      const PlannedPiece& piece = planned_[i];
      for (const int k : index.near(shape_bbox(piece.shape).grown(max_number(limit_, 0)))) {
        const PlannedPiece& other = planned_[static_cast<std::size_t>(k)];
        if (static_cast<std::size_t>(k) <= i || other.net == piece.net) continue;
        const double gap = shape_gap(piece.shape, other.shape);
        if (!(gap < limit_)) continue;
        review_.conflicts.push_back(copper_conflict(piece, other.is_via ? "via" : "stub", board_.nets.text(other.net),
                                                    other.is_via ? "" : side_, other.shape, gap));
      }
    }
  }

  void find_crossed_pours() {
    std::vector<std::pair<NameId, NameId>> found;
    for (const Polygon& pour : board_.polygons) {
      const std::pair key(pour.net, pour.layer);
      if (pour.net <= 0 || pour.points.size() < 3 || std::find(found.begin(), found.end(), key) != found.end())
        continue;
      const CopperShape shape = CopperShape::polygon(pour.points);
      const Box bounds = shape_bbox(shape);
      const bool is_crossed = std::any_of(planned_.begin(), planned_.end(), [&](const PlannedPiece& piece) {
        return piece.net != pour.net && (piece.is_via || pour.layer == side_layer_) &&
               rect_gap(shape_bbox(piece.shape), bounds) <= kRounding && shape_gap(piece.shape, shape) <= kRounding;
      });
      if (!is_crossed) continue;
      found.push_back(key);
      review_.crossed_pours.push_back(Json::object({{"net", board_.net(pour)}, {"layer", board_.layer(pour)}}));
    }
  }

  const std::vector<PlannedPiece>& planned_;
  const BoardPieces& copper_;
  const BoardModel& board_;
  const std::string& side_;
  NameId side_layer_;
  double limit_;  // closer than this is a conflict
  FanoutReview review_;
};

}  // namespace

BoardPieces collect_board_pieces(const BoardModel& board) {
  std::vector<BoardPiece> pieces;
  for (const Track& track : board.tracks) {
    if (track.net <= 0) continue;
    pieces.push_back({CopperShape::stadium(track.start, track.end, track.width / 2), track.net, track.layer, "track"});
  }
  for (const Arc& arc : board.arcs) {
    if (arc.net > 0) add_arc_chords(arc, pieces);
  }
  for (const Via& via : board.vias) {
    if (via.net > 0) pieces.push_back({CopperShape::disc(via.at, via.size / 2), via.net, 0, "via"});
  }
  BoxIndex index(bounds_of(pieces));
  return {std::move(pieces), std::move(index)};
}

std::vector<HoleDisc> collect_hole_discs(const BoardModel& board) {
  std::vector<HoleDisc> holes;
  for (const Via& via : board.vias) holes.push_back({via.at, via.size / 2});
  for (const Pad& pad : board.pads) {
    if (pad.drill > 0) holes.push_back({pad.at, max_number(max_number(pad.size_x, pad.size_y), pad.drill) / 2});
  }
  return holes;
}

bool is_pad_routed(const Pad& pad, NameId side_layer, const BoardPieces& copper) {
  const CopperShape shape = pad_copper_shape(pad);
  const std::vector<int> near = copper.index.near(shape_bbox(shape).grown(kTouching));
  return std::any_of(near.begin(), near.end(), [&](int i) {
    const BoardPiece& piece = copper.pieces[static_cast<std::size_t>(i)];
    return piece.net == pad.net && (piece.layer <= 0 || piece.layer == side_layer) &&
           shape_gap(shape, piece.shape) <= kTouching;
  });
}

FanoutReview review_fanout_plan(const std::vector<PlannedPiece>& planned, const BoardPieces& copper,
                                const BoardModel& board, const std::string& side_layer, double clearance) {
  return FanoutReviewer(planned, copper, board, side_layer, clearance).review();
}

}  // namespace eda
