// via_fence: rows of vias that shield tracks, or the board's edge.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/net_copper.h"
#include "eda-checks/routing/polyline.h"
#include "eda-checks/routing/via_plan.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan only: run place_vias with apply.args, then repour so pours join the vias, then run_drc. candidates - vias "
    "are the spots where other copper, a pad or the edge was too close, and skippedWithoutCopper those where the net "
    "has "
    "no copper on any layer that a via could join.";
constexpr const char* kNoRoomHint =
    "Lower clearance or size, change offsetMm, or check the nets have tracks. Where skippedWithoutCopper is above 0, "
    "the "
    "net has no copper to join: pour it there first (apply_pours).";

constexpr std::string_view kNoPlane = "{} has no pour: the vias join nothing until it has one (apply_pours).";

constexpr double kRimToEdge = 0.3;      // mm
constexpr double kRoundingMm = 0.002;   // of two vias' coordinates
constexpr double kCurveCosine = 0.996;  // edges that turn by less than 5 degrees form a curve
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
  const double frequency = number_arg(args, "freqGHz");
  if (!(frequency > 0)) return number_arg(args, "pitchMm", 2.0);
  const double twentieth_wave = kLightMmGHz / frequency / kSlowdownInBoard / 20;
  return min_number(twentieth_wave, number_arg(args, "pitchMm", kFarAway));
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
  fence.nets = arg_str_list(args, "nets");
  fence.edge = args["edge"].is_true();
  fence.via = resolve_via_size(input);
  fence.rings = via_rings(input, fence.via.size, fence.via.drill);
  fence.clearances.raise_to(number_arg(args, "clearance", 0.2));
  fence.hole_wall = hole_wall(input);
  fence.pitch = fence_pitch(args);
  fence.offset = number_arg(args, "offsetMm", usual_offset(board, fence));
  fence.rim_to_edge = max_number(kRimToEdge, edge_clearance(input, 0));
  const double usual_rim = max_number(0.5, fence.rim_to_edge + widest_outline_line(board) / 2 + kRoundingMm);
  fence.edge_inset = number_arg(args, "edgeInsetMm", usual_rim + fence.rings.inner * 0.5);
  return fence;
}

std::vector<const Track*> fenced_tracks(const BoardModel& board, const Fence& fence) {
  const NameSet nets(board.nets, fence.nets);
  std::vector<const Track*> tracks;
  for (const Track& track : board.tracks) {
    if (nets.contains(track.net) && board.layer(track).ends_with(".Cu")) tracks.push_back(&track);
  }
  return tracks;
}

/// Both sides of the track, the left one first.
void add_places_along(const Track& track, const Fence& fence, std::vector<Point>& places) {
  const double length = distance(track.start, track.end);
  if (!(length > 0)) return;
  const Point u{(track.end.x - track.start.x) / length, (track.end.y - track.start.y) / length};
  const int steps = static_cast<int>(length / fence.pitch);
  for (int k = 0; k <= steps; ++k) {
    const double along = steps > 0 ? k * length / steps : length * 0.5;
    const Point base{track.start.x + u.x * along, track.start.y + u.y * along};
    for (const double side : {1.0, -1.0}) {
      places.push_back({base.x - fence.offset * u.y * side, base.y + fence.offset * u.x * side});
    }
  }
}

double doubled_area(const Ring& ring) {
  double area = 0;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Point a = ring[i], b = ring[(i + 1) % ring.size()];
    area += a.x * b.y - b.x * a.y;
  }
  return area;
}

/// Without the points that only repeat the one before them, as the ends of arcs do.
Ring distinct_points(Ring ring) {
  const auto same = [](Point a, Point b) { return distance(a, b) < kRoundingMm; };
  ring.erase(std::unique(ring.begin(), ring.end(), same), ring.end());
  if (ring.size() > 1 && same(ring.front(), ring.back())) ring.pop_back();
  return ring;
}

/// A ring just inside of the board's edge. The spacing goes on round its corners.
void add_places_at_edge(const Ring& outline, const Fence& fence, std::vector<Point>& places) {
  const double inward = doubled_area(outline) > 0 ? 1 : -1, inset = fence.edge_inset;
  const auto direction = [&](std::size_t i) {
    const Point a = outline[i % outline.size()], b = outline[(i + 1) % outline.size()];
    return unit_vector({b.x - a.x, b.y - a.y});
  };
  // The short pieces of a curve meet in no corners: staying away from their ends would leave it open.
  const auto margin = [&](Point in, Point out) { return in.x * out.x + in.y * out.y > kCurveCosine ? 0 : inset; };
  double carry = 0;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const Point a = outline[i], u = direction(i);
    const double length = distance(a, outline[(i + 1) % outline.size()]);
    const double last = length - margin(u, direction(i + 1));
    double along = max_number(carry, margin(direction(i + outline.size() - 1), u));
    for (; along <= last; along += fence.pitch) {
      places.push_back({a.x + u.x * along - inset * u.y * inward, a.y + u.y * along + inset * u.x * inward});
    }
    carry = max_number(along - length, 0);
  }
}

/// Null when the fence can be made and has a sane number of vias, else the check's answer.
Json fence_problem(const BoardModel& board, const Fence& fence, const std::vector<const Track*>& tracks) {
  if (const Json problem = via_size_problem(fence.via); !problem.is_null()) return problem;
  if (!(fence.pitch > 0)) return engine_fail("bad_args", "pitchMm must be above 0");
  double places = 0;
  for (const Track* track : tracks) places += 2 * (distance(track->start, track->end) / fence.pitch + 1);
  for (std::size_t i = 0; fence.edge && i < board.outline.size(); ++i) {
    places += distance(board.outline[i], board.outline[(i + 1) % board.outline.size()]) / fence.pitch + 1;
  }
  if (places <= kMostPlaces) return Json();
  return engine_fail("bad_args", "the pitch is too small for this much fence: raise pitchMm or lower freqGHz");
}

/// All copper but the fence's own net, and its pads: a via in one wicks its solder away.
CopperIndex copper_to_keep_off(const BoardModel& board, const Fence& fence, const NameSet& via_net) {
  std::vector<CopperPiece> copper = board_copper(board);
  std::erase_if(copper, [&](const CopperPiece& piece) {
    return via_net.contains(piece.net) && piece.kind != CopperPiece::kPad && piece.part == 0;
  });
  return CopperIndex(board, std::move(copper), fence.clearances);
}

/// The least distance between two vias of the fence.
double distance_apart(const Fence& fence) {
  double apart = 0.6 * fence.pitch;
  // With a wide pitch, vias on one side of a track would suppress those on the other.
  if (!fence.nets.empty()) apart = min_number(apart, 2 * fence.offset - kRoundingMm);
  return max_number(apart, fence.via.drill + fence.hole_wall);
}

struct Chosen {
  std::vector<Point> vias;
  std::size_t without_copper = 0;  // places with room, but nothing to join there
  bool net_is_poured = false;
};

/// The places where a via fits, in their order, each clear of those before it.
Chosen choose_places(const BoardModel& board, const CheckInput& input, const Fence& fence,
                     const std::vector<Point>& places) {
  const NameSet via_net(board.nets, {fence.via_net});
  const BoardArea area(board);
  const CopperIndex copper = copper_to_keep_off(board, fence, via_net);
  const HoleIndex holes(board, fence.hole_wall);
  const NetCopper to_join(board, engine_pours(input), via_net);
  std::vector<Point> there;  // vias of the fence's net
  for (const Via& via : board.vias) {
    if (via_net.contains(via.net)) there.push_back(via.at);
  }
  Chosen chosen;
  chosen.net_is_poured = to_join.is_poured();
  const double apart = distance_apart(fence);
  const auto is_crowded = [&](const std::vector<Point>& vias, Point p) {
    return std::any_of(vias.begin(), vias.end(), [&](Point via) { return distance(via, p) < apart; });
  };
  for (const Point place : places) {
    const Point p{round_mm(place.x), round_mm(place.y)};  // as it will be drilled
    if (chosen.vias.size() >= kMostVias) break;
    if (!area.holds(p, p, fence.rim_to_edge + fence.rings.inner / 2) || !holes.has_room(p, fence.via.drill)) continue;
    if (!copper.has_room_for_via(0, p, fence.rings) || is_crowded(there, p) || is_crowded(chosen.vias, p)) continue;
    if (to_join.reaches(p, fence.rings.outer / 2))
      chosen.vias.push_back(p);
    else
      ++chosen.without_copper;
  }
  return chosen;
}

/// Null when the arguments name a fence, else the check's answer.
Json argument_problem(const Json& args, const BoardModel& board) {
  if (!arg_str(args, "viaNet")) return engine_fail("bad_args", "viaNet is the net the fence ties to, usually GND");
  std::vector<std::string> nets = arg_str_list(args, "nets");
  nets.push_back(text_arg(args, "viaNet"));
  if (Json unknown = no_such_nets(board, nets); !unknown.is_null()) return unknown;
  if (nets.size() > 1 || args["edge"].is_true()) return Json();
  return engine_fail("bad_args",
                     R"(name nets to fence (e.g. ["ANT_RF"]) and/or edge:true for a fence round the board edge)");
}

}  // namespace

Json engine_via_fence(const CheckInput& input) {
  const BoardModel* board = engine_board(input);
  if (!board) return no_board(input);
  if (const Json problem = argument_problem(input.args(), *board); !problem.is_null()) return problem;
  const Fence fence = read_fence(input, *board);
  const std::vector<const Track*> tracks = fenced_tracks(*board, fence);
  if (const Json problem = fence_problem(*board, fence, tracks); !problem.is_null()) return problem;

  std::vector<Point> places;
  for (const Track* track : tracks) add_places_along(*track, fence, places);
  if (fence.edge) add_places_at_edge(distinct_points(board->outline), fence, places);
  const auto [vias, without_copper, net_is_poured] = choose_places(*board, input, fence, places);
  Json points = Json::array();
  for (const Point p : vias) points.push_back(point_pair(p));
  const Json planned = Json::object({{"vias", vias.size()},
                                     {"candidates", places.size()},
                                     {"skippedWithoutCopper", without_copper},
                                     {"via", fence.via.record()},
                                     {"pitchMm", round_mm(fence.pitch)},
                                     {"offsetMm", round_mm(fence.offset)},
                                     {"points", points}});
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
  if (!net_is_poured) answer.set("warning", fill(kNoPlane, {fence.via_net}));
  return answer;
}

}  // namespace eda
