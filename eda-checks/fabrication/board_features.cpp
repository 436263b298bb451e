#include "eda-checks/fabrication/board_features.h"

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/records.h"
#include "eda-checks/fabrication/copper_points.h"

namespace eda {
namespace {

constexpr double kHoleWindow = 10;   // mm along x; holes farther apart are no neighbours
constexpr double kSameEdge = 0.05;   // mm; an arc may be cut into other pieces
constexpr double kSamePlace = 1e-6;  // mm; a via in a pad is one hole

// ---- places, with the board's own numbers

Json xy(const Json& point) { return Json::array({point["x"], point["y"]}); }

Json track_place(const Json& track) {
  return Json::object({{"net", track["net"]}, {"layer", track["layer"]}, {"from", xy(track["start"])}});
}

Json arc_place(const Json& arc) {
  return Json::object({{"net", arc["net"]}, {"layer", arc["layer"]}, {"center", xy(arc["center"])}});
}

Json via_place(const Json& via) { return Json::object({{"net", via["net"]}, {"at", xy(via["position"])}}); }

Json pad_place(const Json& pad) {
  return Json::object({{"pad", pad["ref"].as_text() + "." + pad["name"].as_text()}, {"at", xy(pad)}});
}

// ---- smallest things

/// Adds the record with the smallest value above 0, the first on equal values.
template <typename Record, typename Value>
void add_smallest(std::string_view member, const std::vector<Record>& records, Value value, Json (*place)(const Json&),
                  Json& measured) {
  const Record* smallest = nullptr;
  double least = 0;
  for (const Record& record : records) {
    const double mm = value(record);
    if (!(mm > 0) || (smallest && !(mm < least))) continue;
    smallest = &record;
    least = mm;
  }
  if (smallest) measured.set(member, Json::object({{"mm", round_mm(least)}, {"at", place(*smallest->json)}}));
}

double smaller_side(const Pad& pad) { return min_number(pad.size_x, pad.size_y); }

/// 0 for a pad that is no wider than its hole: that is a bare hole.
double pad_ring(const Pad& pad) {
  return pad.drill > 0 && pad.size_x > pad.drill ? (smaller_side(pad) - pad.drill) / 2 : 0;
}

void add_smallest_features(const BoardModel& board, Json& measured) {
  add_smallest(
      "track", board.tracks, [&](const Track& t) { return is_copper_layer(board.layer(t)) ? t.width : 0; }, track_place,
      measured);
  add_smallest(
      "viaDrill", board.vias, [](const Via& via) { return via.drill; }, via_place, measured);
  add_smallest(
      "viaDiameter", board.vias, [](const Via& via) { return via.size; }, via_place, measured);
  add_smallest(
      "viaAnnularRing", board.vias, [](const Via& via) { return (via.size - via.drill) / 2; }, via_place, measured);
  add_smallest(
      "padHole", board.pads, [](const Pad& pad) { return pad.drill; }, pad_place, measured);
  add_smallest("padAnnularRing", board.pads, pad_ring, pad_place, measured);
  add_smallest(
      "smdPad", board.pads, [](const Pad& pad) { return pad.drill == 0 ? smaller_side(pad) : 0; }, pad_place, measured);
}

/// Arcs are tracks too; one only counts when it is narrower than every straight one.
void add_narrowest_arc(const BoardModel& board, Json& measured) {
  Json arcs = Json::object();
  add_smallest(
      "track", board.arcs, [&](const Arc& arc) { return is_copper_layer(board.layer(arc)) ? arc.width : 0; }, arc_place,
      arcs);
  if (arcs["track"]["mm"].as_double(kFarAway) < measured["track"]["mm"].as_double(kFarAway))
    measured.set("track", arcs["track"]);
}

// ---- the edge

/// A slot whose rim lies in the copper of pads, or in what is drawn round them, is their plated hole, and no edge of
/// the board.
bool is_plated_slot(const BoardModel& board, const Ring& cutout) {
  return std::ranges::all_of(cutout, [&](Point p) {
    const auto holds = [&](const CopperShape& copper) { return probe_segment_distance(copper, p, p) <= kGapTolerance; };
    return std::ranges::any_of(board.pads,
                               [&](const Pad& pad) { return pad.ref > 0 && holds(pad_copper_shape(pad)); }) ||
           std::ranges::any_of(board.polygons, [&](const Polygon& area) {
             return !is_pour(area) && holds(CopperShape::polygon(area.points));
           });
  });
}

/// Lines of the edge's layer that belong to no closed one. The fab mills them as slots, as wide as they are drawn.
std::vector<Ring> open_slots(const BoardModel& board) {
  std::vector<Ring> closed = board.cutouts, slots;
  closed.push_back(board.outline);
  for (const OutlineLine& line : board.outline_lines) {
    const CopperShape middle = CopperShape::disc(segment_box(line.start, line.end).center(), 0);
    const double length = distance(line.start, line.end);
    const bool is_closed = std::ranges::any_of(closed, [&](const Ring& ring) {
      for (std::size_t i = 0; i < ring.size(); ++i)
        if (probe_segment_distance(middle, ring[i], ring[(i + 1) % ring.size()]) < kSameEdge) return true;
      return false;
    });
    if (is_closed || !(length > 0)) continue;
    const double dx = (line.end.y - line.start.y) / length * line.width / 2;
    const double dy = (line.start.x - line.end.x) / length * line.width / 2;
    slots.push_back({{line.start.x + dx, line.start.y + dy},
                     {line.end.x + dx, line.end.y + dy},
                     {line.end.x - dx, line.end.y - dy},
                     {line.start.x - dx, line.start.y - dy}});
  }
  return slots;
}

/// The copper that comes closest to the outline, a cutout or a slot, the first on equal gaps.
/// Pads beside the board count as below 0; of other copper the distance has no sign.
class NearestToEdge {
 public:
  explicit NearestToEdge(const BoardModel& board) : edges_(board.cutouts) {
    for (const Ring& slot : open_slots(board)) edges_.push_back(slot);
    std::erase_if(edges_, [&](const Ring& cutout) { return is_plated_slot(board, cutout); });
    edges_.push_back(board.outline);
  }

  bool is_on_board(Point p) const {
    return point_in_polygon(p, edges_.back()) &&
           std::none_of(edges_.begin(), edges_.end() - 1, [&](const Ring& cut) { return point_in_polygon(p, cut); });
  }

  /// Not so a castellated pad, which the edge cuts through.
  bool is_beside_board(const Pad& pad) const { return !is_on_board(pad.at) && gap_of(pad_copper_shape(pad)) > 0; }

  /// An area with its holes, and the line of `width` round it. Gives how far it stays from the board's edge: 0 as well
  /// where that runs through it.
  double add_area(const std::vector<Ring>& rings, double width, const char* kind, const Json* record) {
    double least = kFarAway;
    const auto add = [&](Point at, double gap) {
      offer({at, width / 2, kind, record}, gap);
      least = min_number(least, gap);
    };
    for (const Ring& ring : rings) {
      for (std::size_t i = 0; i < ring.size(); ++i) {
        const Point a = ring[i], b = ring[(i + 1) % ring.size()];
        add(segment_box(a, b).center(), gap_of(CopperShape::stadium(a, b, width / 2)));
      }
    }
    for (const Ring& edge : edges_) {
      const auto holds = [&](const Ring& ring) { return point_in_polygon(edge.front(), ring); };
      if (!edge.empty() && holds(rings.front()) && std::none_of(rings.begin() + 1, rings.end(), holds))
        add(edge.front(), 0);
    }
    return least;
  }

  /// Beside a notch or a slot the middle of a line may come closer than its ends.
  void add_line(Point a, Point b, double width, const char* kind, const Json* record) {
    for (const Point end : {a, b}) offer({end, width / 2, kind, record}, to_edges(end) - width / 2);
    const Point middle = segment_box(a, b).center();
    offer({middle, width / 2, kind, record}, gap_of(CopperShape::stadium(a, b, width / 2)));
  }

  void add_via(const Via& via) { offer({via.at, via.size / 2, "via", via.json}, to_edges(via.at) - via.size / 2); }

  /// By its shape; how far a pad reaches over the edge is only estimated.
  void add_pad(const Pad& pad) {
    const double reach = max_number(pad.size_x, pad.size_y) / 2, gap = gap_of(pad_copper_shape(pad));
    const double over = is_on_board(pad.at) ? to_edges(pad.at) - reach : -to_edges(pad.at) - reach;
    offer({pad.at, reach, "pad", pad.json}, gap > 0 && is_on_board(pad.at) ? gap : min_number(over, 0));
  }

  void add_to(Json& measured) const {
    if (nearest_) measured.set("edgeClearance", copper_point_json(*nearest_)).set("mm", least_);
  }

 private:
  double to_edges(Point p) const { return gap_of(CopperShape::disc(p, 0)); }

  double gap_of(const CopperShape& copper) const {
    double gap = kFarAway;
    for (const Ring& ring : edges_) {
      for (std::size_t i = 0; i < ring.size(); ++i) {
        gap = min_number(gap, probe_segment_distance(copper, ring[i], ring[(i + 1) % ring.size()]));
      }
    }
    return gap;
  }

  void offer(const CopperPoint& point, double gap) {
    if (nearest_ && !(round_mm(gap) < least_)) return;
    nearest_ = point;
    least_ = round_mm(gap);
  }

  std::vector<Ring> edges_;
  std::optional<CopperPoint> nearest_;
  double least_ = 0;
};

/// Fitted parts with a pad beside the board, as where Fusion puts new ones.
Json parts_off_board(const BoardModel& board, const NearestToEdge& edge) {
  std::set<NameId> left_out;
  for (const Component& component : board.components)
    if (!component.fitted) left_out.insert(component.ref);
  Json refs = Json::array();
  for (const Pad& pad : board.pads) {
    if (pad.ref <= 0 || left_out.contains(pad.ref) || !edge.is_beside_board(pad)) continue;
    const Json ref = (*pad.json)["ref"];
    if (std::ranges::find(refs.items(), ref) == refs.items().end()) refs.push_back(ref);
  }
  return refs;
}

/// Where another pour of its net has copper, nothing is missing.
bool is_covered(const Json& empty, const Json::Array& pours) {
  const Ring corners = json_point_list(empty["points"]);
  return !corners.empty() && std::ranges::any_of(pours, [&](const Json& pour) {
    return pour["net"] == empty["net"] && pour["layer"] == empty["layer"] &&
           std::ranges::any_of(pour["fills"].items(), [&](const Json& fill) {
             const Ring outline = json_point_list(fill["outline"]);
             return std::ranges::all_of(corners, [&](Point corner) { return point_in_polygon(corner, outline); });
           });
  });
}

void add_edge_clearance(const BoardModel& board, const Json::Array& pours, Json& measured) {
  // Of an open edge nobody can tell what lies within it.
  if (board.outline.size() < 3 || (*board.json)["outlineClosed"].is_false()) return;
  NearestToEdge nearest(board);
  for (const Track& track : board.tracks) {
    if (board.layer(track).ends_with(".Cu")) nearest.add_line(track.start, track.end, track.width, "track", track.json);
  }
  for (const Arc& arc : board.arcs) {
    if (!board.layer(arc).ends_with(".Cu")) continue;
    const std::vector<Point> points = arc_points(arc);
    for (std::size_t i = 1; i < points.size(); ++i)
      nearest.add_line(points[i - 1], points[i], arc.width, "arc", arc.json);
  }
  for (const Via& via : board.vias) nearest.add_via(via);
  for (const Pad& pad : board.pads)
    if (has_copper(pad)) nearest.add_pad(pad);
  for (const Polygon& area : board.polygons) {
    if (board.layer(area).ends_with(".Cu") && !is_pour(area))
      nearest.add_area({area.points}, area.number("width"), "copper", area.json);
  }
  Json at_edge = Json::array(), empty = Json::array();
  bool is_poured = false;
  for (const Json& pour : pours) {
    if (!pour["layer"].as_text().ends_with(".Cu")) continue;
    if (!pour["fills"].empty())
      is_poured = true;
    else if (pour["pour"] != Json("hatch") && !is_covered(pour, pours))
      empty.push_back(Json::object({{"net", pour["net"]}, {"layer", pour["layer"]}}));
    double gap = kFarAway;
    for (const Json& fill : pour["fills"].items()) {
      std::vector<Ring> rings{json_point_list(fill["outline"])};  // the copper's true edge
      for (const Json& hole : fill["holes"].items()) rings.push_back(json_point_list(hole));
      gap = min_number(gap, nearest.add_area(rings, 0, "pour", &pour));
    }
    if (!(round_mm(gap) > 0)) at_edge.push_back(Json::object({{"net", pour["net"]}, {"layer", pour["layer"]}}));
  }
  nearest.add_to(measured);
  measured.set("poursAtEdge", at_edge);
  if (is_poured) measured.set("poursWithoutCopper", empty);
  measured.set("partsOffBoard", parts_off_board(board, nearest));
  measured.set("partsThatMeet", parts_on_one_place(board));
}

// ---- holes

struct DrillHole {
  Point at;
  double drill;
  bool is_pad;
  const Json* record;
};

Json hole_place(const DrillHole& hole) {
  if (hole.is_pad) return pad_place(*hole.record);
  return Json::object({{"via", (*hole.record)["net"]}, {"at", xy((*hole.record)["position"])}});
}

std::vector<DrillHole> drill_holes(const BoardModel& board) {
  std::vector<DrillHole> holes;
  for (const Via& via : board.vias) holes.push_back({via.at, via.drill, false, via.json});
  for (const Pad& pad : board.pads) {
    if (pad.drill > 0) holes.push_back({pad.at, pad.drill, true, pad.json});
  }
  for (const Pad& hole : board.part_holes) holes.push_back({hole.at, hole.drill, true, hole.json});
  return holes;
}

/// The last of equally large ones.
void add_largest_drill(const std::vector<DrillHole>& holes, Json& measured) {
  if (holes.empty()) return;
  const DrillHole* largest = &holes.front();
  for (const DrillHole& hole : holes) {
    if (hole.drill >= largest->drill) largest = &hole;
  }
  measured.set("largestDrill", Json::object({{"mm", round_mm(largest->drill)}, {"at", hole_place(*largest)}}));
}

/// Tracks, vias and pads that a hole without copper of its own goes through. What a footprint does within itself is
/// meant so.
Json copper_at_holes(const BoardModel& board) {
  std::vector<const Pad*> holes;
  for (const std::vector<Pad>* pads : {&board.pads, &board.part_holes})
    for (const Pad& pad : *pads)
      if (pad.drill > 0 && !has_copper(pad)) holes.push_back(&pad);
  using Kind = CopperPiece::Kind;
  Json found = Json::array();
  for (const CopperPiece& piece : board_copper(board, {Kind::kPad, Kind::kTrack, Kind::kVia, Kind::kArc})) {
    const bool is_pad = piece.kind == Kind::kPad;
    if (is_pad ? !has_copper(static_cast<const Pad&>(*piece.record)) : piece.net <= 0) continue;
    for (const Pad* hole : holes) {
      if (piece.part > 0 && piece.part == hole->ref) continue;
      if (probe_segment_distance(piece.shape, hole->at, hole->at) >= hole->drill / 2 - kGapTolerance) continue;
      const std::string copper = copper_label(board, piece);
      found.push_back(
          Json::object({{"hole", point_pair(hole->at)},
                        {"copper", is_pad ? copper : fill("a {} of {}", {copper, board.nets.text(piece.net)})}}));
    }
  }
  return found;
}

/// Tracks, vias and pads that a line of the milling layer runs through. Not so what a footprint mills in its own pads,
/// nor a plated hole that a cut halves on purpose; and a track may end in such a pad. A panel's cuts meet no copper.
Json copper_at_milling(const BoardModel& board) {
  using Kind = CopperPiece::Kind;
  if (board.milled_lines.empty()) return Json::array();
  const std::vector<CopperPiece> pads = board_copper(board, {Kind::kPad});
  const std::vector<CopperPiece> others = board_copper(board, {Kind::kTrack, Kind::kVia, Kind::kArc});
  Json found = Json::array();
  std::vector<const BoardRecord*> told;
  for (const OutlineLine& line : board.milled_lines) {
    const auto cuts = [&](const CopperShape& shape) {
      return probe_segment_distance(shape, line.start, line.end) < line.width / 2 + kGapTolerance;
    };
    const auto tell = [&](const CopperPiece& piece, const std::string& copper) {
      if (std::ranges::find(told, piece.record) != told.end()) return;
      told.push_back(piece.record);
      found.push_back(
          Json::object({{"from", point_pair(line.start)}, {"to", point_pair(line.end)}, {"copper", copper}}));
    };
    std::vector<const CopperPiece*> cut_pads;
    for (const CopperPiece& piece : pads) {
      const Pad& pad = static_cast<const Pad&>(*piece.record);
      if (!has_copper(pad) || !cuts(piece.shape)) continue;
      cut_pads.push_back(&piece);
      const bool is_halved = pad.drill > 0 && cuts(CopperShape::disc(hole_center(pad), pad.drill / 2));
      if (!is_halved && !(line.part > 0 && line.part == piece.part)) tell(piece, copper_label(board, piece));
    }
    for (const CopperPiece& piece : others) {
      if (piece.net <= 0 || !cuts(piece.shape)) continue;
      const auto holds = [&](const CopperPiece* pad) {
        return pad->net == piece.net && shape_gap(piece.shape, pad->shape) <= kGapTolerance;
      };
      if (std::ranges::none_of(cut_pads, holds))
        tell(piece, fill("a {} of {}", {copper_label(board, piece), board.nets.text(piece.net)}));
    }
  }
  return found;
}

struct HoleGap {
  double mm = kFarAway;
  const DrillHole *a = nullptr, *b = nullptr;
};

void add_hole_gap(std::string_view member, const HoleGap& gap, Json& measured) {
  if (!gap.a) return;
  measured.set(member,
               Json::object({{"mm", round_mm(gap.mm)}, {"at", Json::array({hole_place(*gap.a), hole_place(*gap.b)})}}));
}

/// Between the edges of neighbouring holes; below 0 where they overlap.
void add_hole_gaps(std::vector<DrillHole> holes, Json& measured) {
  std::stable_sort(holes.begin(), holes.end(), [](const DrillHole& a, const DrillHole& b) { return a.at.x < b.at.x; });
  HoleGap vias, pads;
  for (std::size_t i = 0; i < holes.size(); ++i) {
    for (std::size_t k = i + 1; k < holes.size(); ++k) {
      const DrillHole &a = holes[i], &b = holes[k];
      const double dx = b.at.x - a.at.x, dy = std::abs(b.at.y - a.at.y);
      if (dx > kHoleWindow) break;
      if (dx < kSamePlace && dy < kSamePlace) continue;
      HoleGap& least = a.is_pad || b.is_pad ? pads : vias;
      const double mm = std::hypot(dx, dy) - (a.drill + b.drill) / 2;
      if (mm < least.mm) least = {mm, &a, &b};
    }
  }
  add_hole_gap("holeToHoleVia", vias, measured);
  add_hole_gap("holeToHolePad", pads, measured);
}

}  // namespace

Json measure_board_features(const BoardModel& board, const Json::Array& pours) {
  Json measured = Json::object();
  add_smallest_features(board, measured);
  add_narrowest_arc(board, measured);
  if (board.outline_box) {
    const Json size = Json::array({round_mm(board.outline_box->width()), round_mm(board.outline_box->height())});
    measured.set("boardSize", Json::object({{"mm", size}}));
    add_edge_clearance(board, pours, measured);
  }
  const std::vector<DrillHole> holes = drill_holes(board);
  add_largest_drill(holes, measured);
  measured.set("copperAtHoles", copper_at_holes(board));
  measured.set("copperAtMilling", copper_at_milling(board));
  add_hole_gaps(holes, measured);

  const Json& tracks = (*board.json)["tracks"];
  measured.set("counts", Json::object({{"tracks", tracks.is_array() ? Json(tracks.size()) : Json()},
                                       {"vias", board.vias.size()},
                                       {"pads", board.pads.size()},
                                       {"drilledPads", holes.size() - board.vias.size() - board.part_holes.size()}}));
  return measured;
}

std::optional<double> smallest_clearance_rule(const Json::Array& rules) {
  const std::vector<RuleClearance> clearances = rules_clearances(rules);
  const auto smallest = std::min_element(clearances.begin(), clearances.end(),
                                         [](const RuleClearance& a, const RuleClearance& b) { return a.mm < b.mm; });
  if (smallest == clearances.end()) return std::nullopt;
  return round_mm(smallest->mm);
}

}  // namespace eda
