/*
 * Breaks the copper of a board into simple shapes and answers whether new copper or a new hole
 * fits between them. Each piece carries its net, its layer and a pointer to the record it came
 * from, so one arc or drawn area can yield several pieces, and the board must outlive them. The
 * copper index searches with the widest clearance first and then measures each candidate by its
 * own. Holes have an index of their own, in which nets play no part.
 */
#include "eda-checks/base/copper.h"

#include <algorithm>
#include <numbers>

namespace eda {
namespace {

CopperShape pad_or_hole(const Pad& pad) {
  // A hole wider than the pad in both directions leaves nothing of it, so the hole itself is the
  // shape to keep away from.
  if (pad.drill > max_number(pad.size_x, pad.size_y)) return CopperShape::disc(pad.at, pad.drill / 2);
  return pad_copper_shape(pad);
}

/// Degrees of an arc that one chord may span. A chord lies inside of its arc; on
/// a wide arc that would eat up the clearance.
double chord_degrees(double radius) {
  constexpr double kMostDegrees = 10, kLeastDegrees = 0.1, kGapToArcMm = 1e-4;
  // For so small a radius the cosine below would drop to 0 or less, and under half the gap it
  // would leave the range of acos.
  if (!(radius > kGapToArcMm)) return kMostDegrees;
  // A chord over the angle t lies at most r * (1 - cos(t / 2)) inside its arc; this solves that
  // for t. A radius of 1 gives about 1.6 degrees, and one of 0.01 gives about 16, which is cut to
  // 10.
  const double degrees = 2 * std::acos(1 - kGapToArcMm / radius) * (180 / std::numbers::pi);
  return std::clamp(degrees, kLeastDegrees, kMostDegrees);
}

void add_arc(const Arc& arc, std::vector<CopperPiece>& pieces) {
  const std::vector<Point> points = arc_points(arc, chord_degrees(arc.radius));
  for (const auto& [a, b] : line_pieces(points)) {
    const CopperShape chord = CopperShape::stadium(a, b, arc.width / 2);
    pieces.push_back({CopperPiece::kArc, &arc, arc.net, arc.layer, chord, arc.ref});
  }
}

/// The area and, around it, the line that it is drawn with.
void add_drawn(const Polygon& polygon, std::vector<CopperPiece>& pieces) {
  const auto add = [&](CopperShape shape) {
    pieces.push_back({CopperPiece::kDrawn, &polygon, polygon.net, polygon.layer, std::move(shape), polygon.ref});
  };
  add(CopperShape::polygon(polygon.points));
  // The line is centred on the outline, so the copper reaches half its width beyond the area.
  for (const auto& [a, b] : ring_sides(polygon.points)) add(CopperShape::stadium(a, b, polygon.number("width") / 2));
}

/// A pad or via that goes through the board: as outside, unless it has a ring of its own on a layer. `size` is that of
/// a ring outside.
void add_plated(const BoardModel& board, CopperPiece piece, Point center, double size,
                std::vector<CopperPiece>& pieces) {
  const Json& rings = (*piece.record->json)["innerSizes"];
  // One piece is enough when the shape is the same on each layer that it covers.
  if (rings.members().empty()) return pieces.push_back(std::move(piece));
  for (NameId layer = 1; layer < board.layers.size(); ++layer) {
    const std::string& name = board.layers.text(layer);
    if (!is_copper_layer(name)) continue;
    CopperPiece there = piece;
    there.layer = layer;
    if (rings.contains(name)) {
      // A ring no wider than the drill is not taken as copper: with drill 0.3 and size 0.6, a ring
      // of 0.45 gives a radius of 0.225, but a ring of 0 gives 0.3.
      const double ring = rings[name].as_double();
      there.shape = CopperShape::disc(center, (ring > piece.record->number("drill") ? ring : size) / 2);
    }
    pieces.push_back(std::move(there));
  }
}

/// A hatched pour comes as lines on the empty net; what somebody drew says that it is copper.
bool is_hatching(const BoardRecord& line) { return (*line.json)["net"] == Json("") && line.text("kind") != "copper"; }

/// Some tools list the lines of all layers.
template <typename Drawn>
bool is_copper(const BoardModel& board, const Drawn& drawn) {
  // Without a known layer the record is taken as copper, so that it still keeps others away.
  return drawn.layer <= 0 || board.layer(drawn).ends_with(".Cu");
}

void add_kind(const BoardModel& board, CopperPiece::Kind kind, std::vector<CopperPiece>& pieces) {
  switch (kind) {
    case CopperPiece::kPad:
      for (const Pad& pad : board.pads) {
        const NameId layer = is_through_pad(pad) ? kEveryLayer : pad.layer;
        add_plated(board, {kind, &pad, pad.net, layer, pad_or_hole(pad), pad.ref}, hole_center(pad),
                   min_number(pad.size_x, pad.size_y), pieces);
      }
      // Holes of parts count as pads on every layer, with the drill as their shape where it
      // exceeds the pad.
      for (const Pad& hole : board.part_holes) {
        pieces.push_back({kind, &hole, hole.net, kEveryLayer, pad_or_hole(hole), hole.ref});
      }
      break;
    case CopperPiece::kTrack:
      for (const Track& track : board.tracks) {
        if (is_hatching(track) || !is_copper(board, track)) continue;
        const CopperShape shape = CopperShape::stadium(track.start, track.end, track.width / 2);
        pieces.push_back({kind, &track, track.net, track.layer, shape, track.ref});
      }
      break;
    case CopperPiece::kArc:
      for (const Arc& arc : board.arcs) {
        if (!is_hatching(arc) && is_copper(board, arc)) add_arc(arc, pieces);
      }
      break;
    case CopperPiece::kVia:
      for (const Via& via : board.vias) {
        add_plated(board, {kind, &via, via.net, kEveryLayer, CopperShape::disc(via.at, via.size / 2)}, via.at, via.size,
                   pieces);
      }
      break;
    case CopperPiece::kDrawn:
      for (const Polygon& polygon : board.polygons) {
        // Pours are left out, because their outline doesn't tell where the copper ends up.
        if (!is_pour(polygon) && is_copper(board, polygon)) add_drawn(polygon, pieces);
      }
      for (const Polygon& text : board.copper_texts) add_drawn(text, pieces);
      break;
  }
}

bool is_on(const CopperPiece& piece, NameId layer) {
  // The wildcard works from both sides: a through piece is on any layer asked for, and asking for
  // every layer matches each piece.
  return piece.layer == layer || piece.layer == kEveryLayer || layer == kEveryLayer;
}

}  // namespace

// Pieces come in the order of `kinds`, and a kind that is named twice is added twice.
std::vector<CopperPiece> board_copper(const BoardModel& board, const std::vector<CopperPiece::Kind>& kinds) {
  std::vector<CopperPiece> pieces;
  for (const CopperPiece::Kind kind : kinds) add_kind(board, kind, pieces);
  return pieces;
}

std::vector<CopperPiece> copper_on(const BoardModel& board, const NameSet& nets) {
  std::vector<CopperPiece> copper = board_copper(board);
  std::erase_if(copper, [&](const CopperPiece& piece) { return !nets.contains(piece.net); });
  return copper;
}

// The complement of copper_on: a piece of the board is in exactly one of the two for the same
// nets.
std::vector<CopperPiece> copper_beside(const BoardModel& board, const NameSet& nets) {
  std::vector<CopperPiece> copper = board_copper(board);
  std::erase_if(copper, [&](const CopperPiece& piece) { return nets.contains(piece.net); });
  return copper;
}

std::string copper_label(const BoardModel& board, const CopperPiece& piece) {
  // The cast holds because add_kind gives this kind only to records that are pads.
  if (piece.kind == CopperPiece::kPad) return pad_label(board, static_cast<const Pad&>(*piece.record));
  if (piece.kind == CopperPiece::kVia) return "via";
  return piece.kind == CopperPiece::kDrawn ? "copper" : "track";
}

// The index is built from the stored pieces, so `pieces_` has to be declared before `index_`; the
// numbers that the index returns are positions in `pieces_`.
CopperIndex::CopperIndex(const BoardModel& board, std::vector<CopperPiece> pieces, Clearances clearances)
    : pieces_(std::move(pieces)),
      clearances_(std::move(clearances)),
      index_(pieces_, [](const CopperPiece& piece) { return shape_bbox(piece.shape); }),
      top_(board.layers.find("F.Cu")),
      bottom_(board.layers.find("B.Cu")) {}

template <typename Counts>
bool CopperIndex::is_clear(const NewCopper& copper, Point a, Point b, Counts counts) const {
  const double half_width = copper.width / 2;
  // The box must reach as far as the largest clearance of any pair, or a piece that needs more
  // room would be missed. Each candidate is then held to the distance of its own pair.
  return !index_.any_near(segment_box(a, b).grown(half_width + clearances_.widest()), [&](std::size_t i) {
    const CopperPiece& piece = pieces_[i];
    // Copper of the same net may touch; new copper without a net has to keep away from everything.
    // A width of 0.2 with a clearance of 0.15 needs 0.25 from the centre line, less the tolerance
    // that lets an exact fit pass.
    return (copper.net <= 0 || piece.net != copper.net) && counts(piece) &&
           probe_segment_distance(piece.shape, a, b) < half_width + apart(copper, piece) - kGapTolerance;
  });
}

bool CopperIndex::has_room(const NewCopper& copper, NameId layer, Point a, Point b) const {
  return is_clear(copper, a, b, [&](const CopperPiece& piece) { return is_on(piece, layer); });
}

bool CopperIndex::has_room_for_via(NameId net, Point at, const ViaRings& via) const {
  // Pieces that go through the board count as inside too, since their layer is neither of the
  // outer two.
  const auto is_inside = [&](const CopperPiece& piece) { return piece.layer != top_ && piece.layer != bottom_; };
  // The outer ring is tested against all layers first. Only a larger inner ring needs a second
  // look: with 0.6 outside and 0.8 inside, pieces on inner layers must also clear a radius of 0.4.
  return has_room({CopperKind::via, net, via.outer}, kEveryLayer, at, at) &&
         (via.inner <= via.outer || is_clear({CopperKind::via, net, via.inner}, at, at, is_inside));
}

std::vector<const CopperPiece*> CopperIndex::near(NameId layer, const Box& area) const {
  std::vector<const CopperPiece*> found;
  for (const std::size_t i : index_.near(area)) {
    const CopperPiece& piece = pieces_[i];
    // The pointers lead into the index's own pieces and are good only as long as these stay in
    // place.
    if (is_on(piece, layer)) found.push_back(&piece);
  }
  return found;
}

namespace {

std::vector<CopperShape> drilled_holes(const BoardModel& board) {
  std::vector<CopperShape> holes;
  for (const Via& via : board.vias) holes.push_back(CopperShape::disc(via.at, via.drill / 2));
  for (const std::vector<Pad>* pads : {&board.pads, &board.part_holes}) {
    for (const Pad& pad : *pads) {
      // Pads without a drill make no hole. The centre of the hole is used, which need not be that
      // of the pad.
      if (pad.drill > 0) holes.push_back(CopperShape::disc(hole_center(pad), pad.drill / 2));
    }
  }
  return holes;
}

}  // namespace

HoleIndex::HoleIndex(const BoardModel& board, double wall)
    : holes_(drilled_holes(board)), wall_(wall), index_(holes_, shape_bbox) {}

bool HoleIndex::has_room(Point at, double drill) const {
  // Measured from the new hole's centre to the rim of the others: drill 0.3 and wall 0.2 need
  // 0.35. Holes of the same net keep this distance too.
  const double apart = drill / 2 + wall_;
  return !index_.any_near(segment_box(at, at).grown(apart), [&](std::size_t i) {
    return probe_segment_distance(holes_[i], at, at) < apart - kGapTolerance;
  });
}

}  // namespace eda
