// via_fence: rows of vias that shield tracks, or the board's edge.

#include <algorithm>
#include <map>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/net_copper.h"
#include "eda-checks/routing/polyline.h"
#include "eda-checks/routing/via_plan.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan only: run place_vias with apply.args, then repour so pours join the vias, then run_drc. candidates - vias "
    "are the spots where other copper, a pad or the edge was too close. openMm is how much of the fence lies farther "
    "than a pitch from its vias; withoutCopperMm the part of it where the net has no copper on any layer that a via "
    "could join.";
constexpr const char* kNoRoomHint =
    "Lower clearance or size, change offsetMm, or check the nets have tracks. Where withoutCopperMm is above 0, the "
    "net has no copper to join: pour it there first (apply_pours).";

constexpr std::string_view kNoPlane = "{} has no pour: the vias join nothing until it has one (apply_pours).";

constexpr double kRimToEdge = 0.3;      // mm
constexpr double kRoundingMm = 0.002;   // of two vias' coordinates
constexpr double kCurveCosine = 0.996;  // edges that turn by less than 5 degrees form a curve
constexpr int kPlacesInPitch = 8;       // that are tried
constexpr std::size_t kMostVias = 5000;
constexpr double kMostPlaces = 50'000;

constexpr double kLightMmGHz = 299.79;                   // speed of light
constexpr double kSlowdownInBoard = 1.8439088914585775;  // square root of a permittivity of 3.4

/// Lengths are millimetres.
struct Fence {
  Fence(const CheckInput& input, const BoardModel& board) : clearances(input, board, 0) {}

  Clearances clearances;
  std::string via_net;
  std::vector<std::string> nets;  // whose tracks get a fence
  bool edge;
  PlannedVia via;
  ViaRings rings;
  double pitch;
  double offset;       // from a track's centre line
  double edge_inset;   // from the board's edge
  double rim_to_edge;  // at least
  double hole_wall;
};

double fence_pitch(const Json& args) {
  const double frequency = exact_number(args, "freqGHz", 0);
  if (!(frequency > 0)) return exact_number(args, "pitchMm", 2.0);
  const double twentieth_wave = kLightMmGHz / frequency / kSlowdownInBoard / 20;
  return min_number(twentieth_wave, exact_number(args, "pitchMm", kFarAway));
}

/// From a track's centre line to the middle of a via that is clear of it on the track's layer.
double usual_offset(const BoardModel& board, const Fence& fence) {
  const NameSet nets(board.nets, fence.nets);
  double offset = fence.rings.outer / 2;
  for (const Track& track : board.tracks) {
    if (!nets.contains(track.net)) continue;
    const double ring = inner_layer_number(board.layer(track)) ? fence.rings.inner : fence.rings.outer;
    offset = max_number(offset, (track.width + ring) / 2);
  }
  return offset + fence.clearances.between(CopperKind::wire, CopperKind::via) + 0.1;
}

double widest_outline_line(const BoardModel& board) {
  double width = 0;
  for (const OutlineLine& line : board.outline_lines) width = max_number(width, line.width);
  return width;
}

Fence read_fence(const CheckInput& input, const BoardModel& board) {
  const Json& args = input.args();
  Fence fence(input, board);
  fence.via_net = text_arg(args, "viaNet");
  fence.nets = texts_arg(args, "nets");
  fence.edge = args["edge"].is_true();
  fence.via = resolve_via_size(input, fence.via_net);
  fence.rings = via_rings(input, fence.via.size, fence.via.drill);
  fence.clearances.raise_to(exact_number(args, "clearance", 0.2));
  fence.hole_wall = hole_wall(input);
  fence.pitch = fence_pitch(args);
  fence.offset = length_arg(args, "offsetMm", usual_offset(board, fence));
  fence.rim_to_edge = length_arg(args, "edgeClearanceMm", max_number(kRimToEdge, edge_clearance(input, 0)));
  const double usual_rim = max_number(0.5, fence.rim_to_edge + widest_outline_line(board) / 2 + kRoundingMm);
  fence.edge_inset = length_arg(args, "edgeInsetMm", usual_rim + fence.rings.inner * 0.5);
  return fence;
}

/// Tracks that follow each other are one line, so that the spacing goes on from one to the next.
std::vector<Polyline> fenced_lines(const BoardModel& board, const Fence& fence) {
  const NameSet nets(board.nets, fence.nets);
  std::map<std::pair<NameId, NameId>, std::vector<Polyline>> tracks;  // by net and layer
  for (const Track& track : board.tracks) {
    if (nets.contains(track.net) && board.layer(track).ends_with(".Cu") && distance(track.start, track.end) > 0)
      tracks[{track.net, track.layer}].push_back({track.start, track.end});
  }
  std::vector<Polyline> lines;
  for (auto& [of, pieces] : tracks) std::ranges::move(joined_lines(std::move(pieces)), std::back_inserter(lines));
  return lines;
}

/// Where the vias of one row may stand, in their order and close to each other.
using Row = std::vector<Point>;

/// Both sides of the line, the left one first. A short one has a via in its middle.
void add_rows_along(const Polyline& line, const Fence& fence, std::vector<Row>& rows) {
  for (const double side : {1.0, -1.0}) {
    Row row = points_along(offset_polyline(line, fence.offset * side), fence.pitch / kPlacesInPitch);
    if (polyline_length(line) < fence.pitch) row = {row[row.size() / 2]};
    rows.push_back(std::move(row));
  }
}

/// Without the points that only repeat the one before them, as the ends of arcs do.
Ring distinct_points(Ring ring) {
  const auto same = [](Point a, Point b) { return distance(a, b) < kRoundingMm; };
  ring.erase(std::unique(ring.begin(), ring.end(), same), ring.end());
  if (ring.size() > 1 && same(ring.front(), ring.back())) ring.pop_back();
  return ring;
}

/// A ring just inside of the board's edge. The spacing goes on round its corners.
Row row_at_edge(const Ring& outline, const Fence& fence) {
  Row places;
  const double inward = signed_area(outline) > 0 ? 1 : -1, inset = fence.edge_inset;
  const auto direction = [&](std::size_t i) {
    const Point a = outline[i % outline.size()], b = outline[(i + 1) % outline.size()];
    return unit_vector({b.x - a.x, b.y - a.y});
  };
  // The short pieces of a curve meet in no corners: staying away from their ends would leave it open.
  const auto margin = [&](Point in, Point out) { return in.x * out.x + in.y * out.y > kCurveCosine ? 0 : inset; };
  double carry = 0;  // how far the next place lies behind the last corner
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const Point a = outline[i], u = direction(i);
    const double length = distance(a, outline[(i + 1) % outline.size()]);
    const double last = length - margin(u, direction(i + 1));
    double along = max_number(carry, margin(direction(i + outline.size() - 1), u));
    for (; along <= last; along += fence.pitch / kPlacesInPitch) {
      places.push_back({a.x + u.x * along - inset * u.y * inward, a.y + u.y * along + inset * u.x * inward});
    }
    carry = max_number(along - length, 0);
  }
  return places;
}

/// That it can be made, and has a sane number of vias.
void require_fence(const BoardModel& board, const Fence& fence, const std::vector<Polyline>& lines) {
  if (!(fence.pitch > 0)) refuse("bad_args", "pitchMm must be above 0");
  double places = 0;
  for (const Polyline& line : lines) places += 2 * (polyline_length(line) / fence.pitch + 1);
  if (fence.edge)
    for (const auto& [a, b] : ring_sides(board.outline)) places += distance(a, b) / fence.pitch + 1;
  if (!(places <= kMostPlaces))
    refuse("bad_args", "the pitch is too small for this much fence: raise pitchMm or lower freqGHz");
}

/// Copper of other nets, and the pads of the fence's own: a via in one would draw its solder away.
CopperIndex copper_to_keep_off(const BoardModel& board, const Fence& fence, const NameSet& via_net) {
  std::vector<CopperPiece> copper = board_copper(board);
  std::erase_if(copper, [&](const CopperPiece& piece) {
    return via_net.contains(piece.net) && piece.kind != CopperPiece::kPad && piece.part == 0;
  });
  return CopperIndex(board, std::move(copper), fence.clearances);
}

/// The least distance between two vias of the fence.
double distance_apart(const Fence& fence) {
  double apart = 0.5 * fence.pitch - kRoundingMm;  // more would leave gaps that no via fits into
  // With a wide pitch, vias on one side of a track would suppress those on the other.
  if (!fence.nets.empty()) apart = min_number(apart, 2 * fence.offset - kRoundingMm);
  return max_number(apart, fence.via.drill + fence.hole_wall);
}

class FencePlan {
 public:
  FencePlan(const BoardModel& board, const CheckInput& input, const Fence& fence)
      : fence_(fence),
        via_net_(board.nets, {fence.via_net}),
        area_(board),
        copper_(copper_to_keep_off(board, fence, via_net_)),
        holes_(board, fence.hole_wall),
        to_join_(board, engine_pours(input), via_net_),
        apart_(distance_apart(fence)) {
    for (const Via& via : board.vias)
      if (via_net_.contains(via.net)) there_.push_back(via.at);
  }

  void add(const Row& row) {
    int open_in_a_row = 0;
    for (std::size_t place = 0; place < row.size();) {
      if (place_via(row[place])) {
        place = add_chain(row, place);
        open_in_a_row = 0;
        continue;
      }
      if (open_in_a_row % kPlacesInPitch == 0) ++candidates_;
      ++open_in_a_row;
      ++open_;
      ++place;
    }
  }

  const std::vector<Point>& vias() const { return vias_; }
  /// How many vias the fence would have if there was room everywhere.
  int candidates() const { return candidates_; }
  bool net_has_pour() const { return to_join_.has_pour(); }
  double open_mm() const { return open_ * fence_.pitch / kPlacesInPitch; }
  double without_copper_mm() const { return without_copper_ * fence_.pitch / kPlacesInPitch; }

 private:
  /// Goes on from the via at `row[last]`, and ends where nothing within a pitch of a via has room for the next. Each
  /// one stands as far from the one before as the pitch allows, or nearer where nothing farther has room. Gives the
  /// place to go on from.
  std::size_t add_chain(const Row& row, std::size_t last) {
    while (true) {
      ++candidates_;
      std::size_t first = last + 1;
      while (first < row.size() && distance(row[last], row[first]) < apart_) ++first;
      std::size_t end = std::min(first + 1, row.size());
      while (end < row.size() && distance(row[last], row[end]) <= fence_.pitch + kRoundingMm) ++end;
      std::size_t next = end;
      while (next > first && !place_via(row[next - 1])) --next;
      if (next == first) return end;
      last = next - 1;
    }
  }

  /// Places a via where it fits. Also true where one is already.
  bool place_via(Point place) {
    const Point p{round_mm(place.x), round_mm(place.y)};  // as it will be drilled
    const auto is_near = [&](Point via) { return distance(via, p) < apart_; };
    if (std::ranges::any_of(there_, is_near) || std::ranges::any_of(vias_, is_near)) return true;
    if (vias_.size() >= kMostVias || !holes_.has_room(p, fence_.via.drill) ||
        !area_.holds(p, p, fence_.rim_to_edge + fence_.rings.inner / 2) ||
        !copper_.has_room_for_via(0, p, fence_.rings))
      return false;
    if (!to_join_.reaches(p, fence_.rings.outer / 2)) {
      ++without_copper_;
      return false;
    }
    vias_.push_back(p);
    return true;
  }

  const Fence& fence_;
  NameSet via_net_;
  BoardArea area_;
  CopperIndex copper_;
  HoleIndex holes_;
  NetCopper to_join_;
  double apart_;
  std::vector<Point> there_, vias_;  // of the fence's net: the board's, and those planned
  int candidates_ = 0;
  int open_ = 0;            // places that are more than a pitch from a via
  int without_copper_ = 0;  // places with room for a via that would join nothing
};

/// That they name a fence.
void require_arguments(const Json& args, const BoardModel& board) {
  if (!arg_str(args, "viaNet")) refuse("bad_args", "viaNet is the net the fence ties to, usually GND");
  const std::vector<std::string> nets = texts_arg(args, "nets");
  require_net(board, text_arg(args, "viaNet"));
  require_nets(board, nets);
  if (nets.empty() && !args["edge"].is_true())
    refuse("bad_args", R"(name nets to fence (e.g. ["ANT_RF"]) and/or edge:true for a fence round the board edge)");
}

}  // namespace

Json engine_via_fence(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  require_arguments(input.args(), board);
  const Fence fence = read_fence(input, board);
  const std::vector<Polyline> lines = fenced_lines(board, fence);
  require_fence(board, fence, lines);

  std::vector<Row> rows;
  for (const Polyline& line : lines) add_rows_along(line, fence, rows);
  if (fence.edge) rows.push_back(row_at_edge(distinct_points(board.outline), fence));
  FencePlan plan(board, input, fence);
  for (const Row& row : rows) plan.add(row);
  const std::vector<Point>& vias = plan.vias();
  Json points = Json::array();
  for (const Point p : vias) points.push_back(point_pair(p));
  const Json planned = Json::object({{"vias", vias.size()},
                                     {"candidates", plan.candidates()},
                                     {"via", fence.via.record()},
                                     {"pitchMm", round_mm(fence.pitch)},
                                     {"offsetMm", round_mm(fence.offset)},
                                     {"points", points},
                                     {"openMm", round_mm(plan.open_mm())},
                                     {"withoutCopperMm", round_mm(plan.without_copper_mm())}});
  if (vias.empty()) {
    return Json::object({{"success", false},
                         {"errorCode", "no_room"},
                         {"error", "no fence via fits"},
                         {"planned", planned},
                         {"_hint", kNoRoomHint}});
  }
  Json answer = Json::object({{"success", true},
                              {"planned", planned},
                              {"apply", build_place_vias_plan(fence.via_net, vias, fence.via)},
                              {"_hint", kHint}});
  if (!plan.net_has_pour()) answer.set("warning", fill(kNoPlane, {fence.via_net}));
  return answer;
}

}  // namespace eda
