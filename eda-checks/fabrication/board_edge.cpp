#include "eda-checks/fabrication/board_edge.h"

#include <algorithm>
#include <numeric>
#include <set>

#include "eda-checks/base/box_index.h"
#include "eda-checks/base/records.h"
#include "eda-checks/fabrication/copper_points.h"

namespace eda {
namespace {

constexpr double kSameEdge = 0.05;  // mm; an arc may be cut into other pieces

/// To the line itself, inside and outside alike.
double ring_gap(const CopperShape& copper, const Ring& ring) {
  double gap = kFarAway;
  for (std::size_t i = 0; i < ring.size(); ++i)
    gap = min_number(gap, probe_segment_distance(copper, ring[i], ring[(i + 1) % ring.size()]));
  return gap;
}

double line_distance(Point p, const Ring& line) {
  double least = kFarAway;
  for (std::size_t i = 1; i < line.size(); ++i)
    least = min_number(least, point_segment_distance(p, line[i - 1], line[i]));
  return least;
}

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

/// Lines of the edge's layer that belong to no closed one.
struct LooseLines {
  std::vector<Ring> slots;  // the fab mills them, as wide as they are drawn
  std::vector<Ring> edges;  // others meet both their ends, as at a panel's V-cuts and the round corners between them
};

struct LooseLine {
  Ring points;
  double width;
  bool is_slot = false;
};

std::vector<LooseLine> read_loose_lines(const BoardModel& board) {
  std::vector<Ring> closed = board.cutouts;
  closed.push_back(board.outline);
  std::vector<LooseLine> loose;
  for (const Json& record : (*board.json)["outlineLines"].items()) {
    const Ring points = json_point_list(record["points"]);
    if (points.size() < 2) continue;
    const std::size_t half = points.size() / 2;
    const CopperShape middle = CopperShape::disc(segment_box(points[half - 1], points[half]).center(), 0);
    const auto has_line = [&](const Ring& ring) { return ring_gap(middle, ring) < kSameEdge; };
    if (std::ranges::none_of(closed, has_line)) loose.push_back({points, record["width"].as_double()});
  }
  return loose;
}

/// A line with a free end is a slot, and then so is one that only meets it.
void find_slots(const BoardModel& board, std::vector<LooseLine>& lines) {
  std::vector<Box> boxes;
  for (const LooseLine& line : lines) boxes.push_back(ring_bounds(line.points).grown(kSameEdge));
  const BoxIndex index(std::move(boxes));
  const auto meets_other = [&](std::size_t i, Point end) {
    const auto is_on = [&](const Ring& ring) { return ring_distance(end, ring) < kSameEdge; };
    return is_on(board.outline) || std::ranges::any_of(board.cutouts, is_on) ||
           index.any_near({end.x, end.y, end.x, end.y}, [&](int other) {
             const auto j = static_cast<std::size_t>(other);
             return j != i && !lines[j].is_slot && line_distance(end, lines[j].points) < kSameEdge;
           });
  };
  std::vector<std::size_t> waiting(lines.size());
  std::iota(waiting.begin(), waiting.end(), 0);
  while (!waiting.empty()) {
    const std::size_t i = waiting.back();
    waiting.pop_back();
    LooseLine& line = lines[i];
    if (line.is_slot || (meets_other(i, line.points.front()) && meets_other(i, line.points.back()))) continue;
    line.is_slot = true;
    for (const int near : index.near(index[static_cast<int>(i)])) waiting.push_back(static_cast<std::size_t>(near));
  }
}

LooseLines loose_lines(const BoardModel& board) {
  std::vector<LooseLine> lines = read_loose_lines(board);
  find_slots(board, lines);
  LooseLines found;
  for (const LooseLine& line : lines) {
    for (std::size_t i = 1; i < line.points.size(); ++i) {
      const Point a = line.points[i - 1], b = line.points[i];
      if (!(distance(a, b) > 0)) continue;
      if (line.is_slot)
        found.slots.push_back(drawn_line(a, b, line.width));
      else
        found.edges.push_back({a, b});
    }
  }
  return found;
}

// ---- the nearest copper

/// Of all copper that is added, the piece that comes nearest to the outline, a cutout or a slot; the first on equal
/// gaps. Pads beside the board count as below 0; of other copper the distance has no sign.
class NearestToEdge {
 public:
  explicit NearestToEdge(const BoardModel& board) : outline_(board.outline), cutouts_(board.cutouts) {
    const LooseLines loose = loose_lines(board);
    std::ranges::copy(loose.slots, std::back_inserter(cutouts_));
    std::erase_if(cutouts_, [&](const Ring& cutout) { return is_plated(board, cutout); });
    edges_ = cutouts_;
    std::ranges::copy(loose.edges, std::back_inserter(edges_));
    edges_.push_back(outline_);
  }

  bool is_on_board(Point p) const {
    const auto holds = [&](const Ring& ring) { return point_in_polygon(p, ring); };
    return holds(outline_) && std::ranges::none_of(cutouts_, holds);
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
    // An edge may also lie in the middle of the copper.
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
    const double reach = max_number(pad.size_x, pad.size_y) / 2;
    const bool on_board = is_on_board(pad.at);
    double gap = gap_of(pad_copper_shape(pad));
    if (!on_board || !(gap > 0)) {
      const double middle = on_board ? to_edges(pad.at) : -to_edges(pad.at);
      gap = min_number(middle - reach, 0);
    }
    offer({pad.at, reach, "pad", pad.json}, gap);
  }

  void add_to(Json& measured) const {
    if (nearest_) measured.set("edgeClearance", copper_point_json(*nearest_)).set("mm", least_);
  }

 private:
  double to_edges(Point p) const { return gap_of(CopperShape::disc(p, 0)); }

  double gap_of(const CopperShape& copper) const {
    double gap = kFarAway;
    for (const Ring& edge : edges_) gap = min_number(gap, ring_gap(copper, edge));
    return gap;
  }

  void offer(const CopperPoint& point, double gap) {
    if (nearest_ && !(round_mm(gap) < least_)) return;
    nearest_ = point;
    least_ = round_mm(gap);
  }

  const Ring& outline_;
  std::vector<Ring> cutouts_;  // and slots
  std::vector<Ring> edges_;    // these and the outline
  std::optional<CopperPoint> nearest_;
  double least_ = 0;
};

/// All but the pours, which `pours_at_edge` adds.
void add_copper(const BoardModel& board, NearestToEdge& nearest) {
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

/// Those that came out empty; null where nothing was poured yet.
Json pours_without_copper(const Json::Array& pours) {
  Json empty = Json::array();
  bool any_copper = false;
  for (const Json& pour : pours) {
    if (!is_on_copper(pour)) continue;
    if (!pour["fills"].empty())
      any_copper = true;
    else if (pour["pour"] != Json("hatch") && !is_covered(pour, pours))
      empty.push_back(net_and_layer(pour));
  }
  return any_copper ? empty : Json();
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

}  // namespace

void measure_edge(const BoardModel& board, const Json::Array& pours, Json& measured) {
  if (board.outline.size() < 3 || (*board.json)["outlineClosed"].is_false()) return;
  NearestToEdge nearest(board);
  add_copper(board, nearest);
  const Json at_edge = pours_at_edge(pours, nearest), without_copper = pours_without_copper(pours);
  nearest.add_to(measured);
  measured.set("poursAtEdge", at_edge);
  if (!without_copper.is_null()) measured.set("poursWithoutCopper", without_copper);
  measured.set("partsOffBoard", parts_off_board(board, nearest));
}

}  // namespace eda
