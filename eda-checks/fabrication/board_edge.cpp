#include "eda-checks/fabrication/board_edge.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "eda-checks/base/answers.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/slots.h"
#include "eda-checks/fabrication/copper_points.h"

namespace eda {
namespace {

/// The lines of closed rings, of which it finds the nearest without looking at all.
class RingLines {
 public:
  explicit RingLines(const std::vector<Ring>& rings) : lines_(lines_of(rings)), index_(lines_, ring_bounds) {
    for (const Ring& line : lines_) bounds_ = joined(bounds_, ring_bounds(line));
  }

  /// From copper to the nearest line itself, inside and outside of the rings alike. One that is farther than `most` may
  /// count as far away.
  double gap(const CopperShape& copper, double most = kFarAway) const {
    constexpr double kNear = 2;  // mm
    const Box box = shape_bbox(copper);
    double gap = kFarAway;
    for (double reach = std::min(most, kNear); std::isfinite(reach); reach *= 4) {
      const Box area = box.grown(reach);
      index_.any_near(area, [&](std::size_t i) {
        const Ring& line = lines_[i];
        gap = min_number(gap, probe_segment_distance(copper, line.front(), line.back()));
        return false;
      });
      const bool is_all =
          area.x0 <= bounds_.x0 && area.y0 <= bounds_.y0 && area.x1 >= bounds_.x1 && area.y1 >= bounds_.y1;
      if (gap <= reach || is_all || reach >= most) break;
    }
    return gap;
  }

 private:
  static std::vector<Ring> lines_of(const std::vector<Ring>& rings) {
    std::vector<Ring> lines;
    for (const Ring& ring : rings)
      for (const auto& [a, b] : ring_sides(ring)) lines.push_back({a, b});
    return lines;
  }

  std::vector<Ring> lines_;
  BoxIndex index_;
  Box bounds_ = kNoBox;
};

// ---- slots

/// Copper of a pad, or what a footprint draws round it.
bool is_on_part_copper(const BoardModel& board, Point p) {
  const auto holds = [&](const CopperShape& copper) { return probe_segment_distance(copper, p, p) <= kGapTolerance; };
  return std::ranges::any_of(board.pads, [&](const Pad& pad) { return pad.ref > 0 && holds(pad_copper_shape(pad)); }) ||
         std::ranges::any_of(board.polygons, [&](const Polygon& area) {
           return !is_pour(area) && holds(CopperShape::polygon(area.points));
         });
}

/// A slot whose whole rim lies in such copper is a plated hole, and no edge of the board.
bool is_plated(const BoardModel& board, const Ring& slot) {
  return std::ranges::all_of(slot, [&](Point p) { return is_on_part_copper(board, p); });
}

/// The rectangle that a line covers, as wide as it is drawn.
Ring drawn_line(Point start, Point end, double width) {
  const double length = distance(start, end);
  const double dx = (end.y - start.y) / length * width / 2;
  const double dy = (start.x - end.x) / length * width / 2;
  return {
      {start.x + dx, start.y + dy}, {end.x + dx, end.y + dy}, {end.x - dx, end.y - dy}, {start.x - dx, start.y - dy}};
}

struct BoardEdges {
  std::vector<Ring> cutouts;  // and slots
  std::vector<Ring> all;      // these, loose lines and the outline
};

BoardEdges read_edges(const BoardModel& board) {
  BoardEdges edges{board.cutouts, {}};
  for (const LooseLine& line : loose_lines(board)) {
    for (const auto& [a, b] : line_pieces(line.points)) {
      if (!(distance(a, b) > 0)) continue;
      if (line.is_slot)
        edges.cutouts.push_back(drawn_line(a, b, line.width));
      else
        edges.all.push_back({a, b});
    }
  }
  std::erase_if(edges.cutouts, [&](const Ring& cutout) { return is_plated(board, cutout); });
  edges.all.insert(edges.all.begin(), edges.cutouts.begin(), edges.cutouts.end());
  edges.all.push_back(board.outline);
  return edges;
}

// ---- the nearest copper

/// Of all copper that is added, the piece that comes nearest to the outline, a cutout or a slot; the first on equal
/// gaps. Pads beside the board count as below 0; of other copper the distance has no sign.
class NearestToEdge {
 public:
  explicit NearestToEdge(const BoardModel& board)
      : outline_(board.outline),
        rings_(read_edges(board)),
        cutout_boxes_(rings_.cutouts, ring_bounds),
        edges_(rings_.all),
        edge_starts_(rings_.all,
                     [](const Ring& edge) { return edge.empty() ? kNoBox : segment_box(edge[0], edge[0]); }) {}

  bool is_on_board(Point p) const {
    return point_in_polygon(p, outline_) && !cutout_boxes_.any_near({p.x, p.y, p.x, p.y}, [&](std::size_t i) {
      return point_in_polygon(p, rings_.cutouts[i]);
    });
  }

  /// The edge halves its plated hole, which is meant so.
  bool is_castellated(const Pad& pad) const {
    return pad.drill > 0 && has_copper(pad) &&
           edges_.gap(CopperShape::disc(hole_center(pad), 0), pad.drill) < pad.drill / 4;
  }

  /// Not so a castellated pad, which the edge cuts through.
  bool is_beside_board(const Pad& pad) const { return !is_on_board(pad.at) && gap_of(pad_copper_shape(pad)) > 0; }

  /// An area with its holes, and the line of `width` round it. Gives how far it stays from the board's edge: 0 as well
  /// where that runs through it.
  double add_area(const std::vector<Ring>& rings, double width, const char* kind, const Json* record) {
    double least = kFarAway;
    const auto add = [&](Point at, double gap) {
      offer({at, kind, record}, gap);
      least = min_number(least, gap);
    };
    for (const Ring& ring : rings)
      for (const auto& [a, b] : ring_sides(ring))
        add(segment_box(a, b).center(), gap_of(CopperShape::stadium(a, b, width / 2)));
    // An edge may also lie in the middle of the copper.
    for (const std::size_t i : edge_starts_.near(ring_bounds(rings.front()))) {
      const Point start{edge_starts_[i].x0, edge_starts_[i].y0};
      const auto holds = [&](const Ring& ring) { return point_in_polygon(start, ring); };
      if (holds(rings.front()) && std::none_of(rings.begin() + 1, rings.end(), holds)) add(start, 0);
    }
    return least;
  }

  /// Beside a notch or a slot the middle of a line may come closer than its ends.
  void add_line(Point a, Point b, double width, const char* kind, const Json* record) {
    for (const Point end : {a, b}) offer({end, kind, record}, gap_of(CopperShape::disc(end, width / 2)));
    const Point middle = segment_box(a, b).center();
    offer({middle, kind, record}, gap_of(CopperShape::stadium(a, b, width / 2)));
  }

  void add_via(const Via& via) { offer({via.at, "via", via.json}, gap_of(CopperShape::disc(via.at, via.size / 2))); }

  /// By its shape; how far a pad reaches over the edge is only estimated.
  void add_pad(const Pad& pad) {
    const double reach = max_number(pad.size_x, pad.size_y) / 2;
    const bool on_board = is_on_board(pad.at);
    double gap = gap_of(pad_copper_shape(pad));
    if (!on_board || !(gap > 0)) {
      const double middle = edges_.gap(CopperShape::disc(pad.at, 0));
      gap = min_number((on_board ? middle : -middle) - reach, 0);
    }
    offer({pad.at, "pad", pad.json}, gap);
  }

  void add_to(Json& measured) const {
    if (nearest_) measured.set("edgeClearance", copper_point_json(*nearest_)).set("mm", least_);
  }

 private:
  /// Far away also where it is more than the least gap so far, and above 0.
  double gap_of(const CopperShape& copper) const {
    constexpr double kRounding = 0.01;  // mm
    return edges_.gap(copper, nearest_ ? std::max(least_, 0.0) + kRounding : kFarAway);
  }

  void offer(const CopperPoint& point, double gap) {
    if (nearest_ && !(round_mm(gap) < least_)) return;
    nearest_ = point;
    least_ = round_mm(gap);
  }

  const Ring& outline_;
  BoardEdges rings_;
  BoxIndex cutout_boxes_;
  RingLines edges_;
  BoxIndex edge_starts_;
  std::optional<CopperPoint> nearest_;
  double least_ = 0;
};

/// The line without its ends in these pads; nothing where it lies in them.
std::optional<std::pair<Point, Point>> outside_of(const std::vector<const Pad*>& pads, Point a, Point b) {
  if (pads.empty()) return std::pair(a, b);
  const std::vector<Point> points = points_between(a, b, 0.05);
  const auto is_outside = [&](Point p) {
    return std::ranges::none_of(
        pads, [&](const Pad* pad) { return probe_segment_distance(pad_copper_shape(*pad), p, p) <= 0; });
  };
  const auto first = std::ranges::find_if(points, is_outside);
  if (first == points.end()) return std::nullopt;
  return std::pair(*first, *std::find_if(points.rbegin(), points.rend(), is_outside));
}

/// All but the pours, which `pours_at_edge` adds, and the castellated pads with what ends in them.
void add_copper(const BoardModel& board, const std::vector<const Pad*>& castellated, NearestToEdge& nearest) {
  const auto add_line = [&](Point a, Point b, double width, const char* kind, const Json* record) {
    if (const auto line = outside_of(castellated, a, b))
      nearest.add_line(line->first, line->second, width, kind, record);
  };
  for (const Track& track : board.tracks) {
    if (board.layer(track).ends_with(".Cu")) add_line(track.start, track.end, track.width, "track", track.json);
  }
  for (const Arc& arc : board.arcs) {
    if (!board.layer(arc).ends_with(".Cu")) continue;
    const std::vector<Point> points = arc_points(arc);
    for (const auto& [a, b] : line_pieces(points)) add_line(a, b, arc.width, "arc", arc.json);
  }
  for (const Via& via : board.vias) nearest.add_via(via);
  for (const Pad& pad : board.pads)
    if (has_copper(pad) && std::ranges::find(castellated, &pad) == castellated.end()) nearest.add_pad(pad);
  for (const Polygon& area : board.polygons) {
    if (board.layer(area).ends_with(".Cu") && !is_pour(area))
      nearest.add_area({area.points}, area.number("width"), "copper", area.json);
  }
}

// ---- pours

bool is_on_copper(const Json& pour) { return pour["layer"].as_text().ends_with(".Cu"); }

Json net_and_layer(const Json& pour) { return Json::object({{"net", pour["net"]}, {"layer", pour["layer"]}}); }

Json pours_at_edge(const Json::Array& pours, NearestToEdge& nearest) {
  Json at_edge = Json::array();
  for (const Json& pour : pours) {
    if (!is_on_copper(pour)) continue;
    double gap = kFarAway;
    for (const Json& fill : pour["fills"].items()) {
      std::vector<Ring> rings{json_point_list(fill["outline"])};  // the copper's true edge
      for (const Json& hole : fill["holes"].items()) rings.push_back(json_point_list(hole));
      gap = min_number(gap, nearest.add_area(rings, 0, "pour", &pour));
    }
    if (!(round_mm(gap) > 0)) at_edge.push_back(net_and_layer(pour));
  }
  return at_edge;
}

/// Whether another pour of its net has copper all over it: then nothing is missing.
bool is_covered(const Json& empty, const Json::Array& pours) {
  const Ring corners = json_point_list(empty["points"]);
  const auto covers = [&](const Json& fill) {
    const Ring outline = json_point_list(fill["outline"]);
    return std::ranges::all_of(corners, [&](Point corner) { return point_in_polygon(corner, outline); });
  };
  return !corners.empty() && std::ranges::any_of(pours, [&](const Json& pour) {
    return pour["net"] == empty["net"] && pour["layer"] == empty["layer"] &&
           std::ranges::any_of(pour["fills"].items(), covers);
  });
}

/// Those that came out empty; null where perhaps nothing was poured yet.
Json pours_without_copper(const Json::Array& pours, bool are_poured) {
  Json empty = Json::array();
  for (const Json& pour : pours) {
    if (!is_on_copper(pour)) continue;
    if (!pour["fills"].empty())
      are_poured = true;
    else if (pour["pour"] != Json("hatch") && !is_covered(pour, pours))
      empty.push_back(net_and_layer(pour));
  }
  return are_poured ? empty : Json();
}

// ---- holes

/// Those for screws that don't lie wholly within the board's outline. Smaller ones stand along the edge where a panel
/// is to break apart.
Json holes_off_board(const BoardModel& board) {
  constexpr double kMostBite = 1;  // mm
  Json holes = Json::array();
  for (const Pad& pad : board.pads) {
    if (pad.ref > 0 || has_copper(pad) || !(pad.drill > kMostBite)) continue;
    const bool is_cut = ring_distance(pad.at, board.outline) < pad.drill / 2 - kGapTolerance;
    if (is_cut || !point_in_polygon(pad.at, board.outline))
      holes.push_back(Json::object({{"hole", point_pair(pad.at)}}));
  }
  return holes;
}

// ---- parts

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

/// Without a closed one nothing tells what lies on the board.
bool has_edge(const BoardModel& board) {
  return board.outline.size() >= 3 && !(*board.json)["outlineClosed"].is_false();
}

std::vector<const Pad*> castellated_pads(const BoardModel& board, const NearestToEdge& edge) {
  std::vector<const Pad*> castellated;
  for (const Pad& pad : board.pads)
    if (edge.is_castellated(pad)) castellated.push_back(&pad);
  return castellated;
}

}  // namespace

std::set<std::string> castellated_parts(const BoardModel& board) {
  std::set<std::string> parts;
  if (!has_edge(board)) return parts;
  for (const Pad* pad : castellated_pads(board, NearestToEdge(board))) parts.insert(board.ref(*pad));
  return parts;
}

void measure_edge(const BoardModel& board, const Json::Array& pours, Json& measured) {
  if (!has_edge(board)) return;
  NearestToEdge nearest(board);
  const std::vector<const Pad*> castellated = castellated_pads(board, nearest);
  Json parts = Json::array();
  for (const Pad* pad : castellated) {
    const Json& part = (*pad->json)["ref"];
    if (std::ranges::find(parts.items(), part) == parts.items().end()) parts.push_back(part);
  }
  if (!parts.empty()) measured.set("castellatedParts", parts);
  add_copper(board, castellated, nearest);
  const Json at_edge = pours_at_edge(pours, nearest),
             without_copper = pours_without_copper(pours, (*board.json)["poured"].is_true());
  nearest.add_to(measured);
  measured.set("poursAtEdge", at_edge);
  if (!without_copper.is_null()) measured.set("poursWithoutCopper", without_copper);
  measured.set("partsOffBoard", parts_off_board(board, nearest));
  measured.set("holesOffBoard", holes_off_board(board));
}

}  // namespace eda
