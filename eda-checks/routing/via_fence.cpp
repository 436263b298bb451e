// via_fence: rows of vias that shield tracks, or the board's edge.

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/route_obstacles.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/polyline.h"
#include "eda-checks/routing/via_plan.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan only: run place_vias with apply.args, then repour so pours join the vias, then run_drc. candidates - vias "
    "are the spots where other copper, a pad or the edge was too close.";
constexpr const char* kNoRoomHint = "Lower clearance or size, change offsetMm, or check the nets have tracks.";

constexpr double kRimToEdge = 0.3;      // mm
constexpr double kRoundingMm = 0.002;   // of two vias' coordinates
constexpr double kCurveCosine = 0.996;  // edges that turn by less than 5 degrees form a curve
constexpr std::size_t kMostVias = 5000;
constexpr double kMostPlaces = 50'000;

constexpr double kLightMmGHz = 299.79;                   // speed of light
constexpr double kSlowdownInBoard = 1.8439088914585775;  // square root of a permittivity of 3.4

/// Lengths are millimetres.
struct Fence {
  std::string via_net;
  std::vector<std::string> nets;  // whose tracks get a fence
  bool edge;
  PlannedVia via;
  double clearance, pitch;
  double offset;       // from a track's centre line
  double edge_inset;   // from the board's edge
  double rim_to_edge;  // at least
};

double fence_pitch(const Json& args) {
  const double frequency = number_arg(args, "freqGHz");
  if (!(frequency > 0)) return arg_number_or_text(args, "pitchMm", 2.0);
  const double twentieth_wave = kLightMmGHz / frequency / kSlowdownInBoard / 20;
  return min_number(twentieth_wave, arg_number_or_text(args, "pitchMm", kFarAway));
}

double widest_track(const BoardModel& board, const NameSet& nets) {
  double width = 0;
  for (const Track& track : board.tracks) {
    if (nets.contains(track.net)) width = max_number(width, track.width);
  }
  return width;
}

double widest_outline_line(const BoardModel& board) {
  double width = 0;
  for (const OutlineLine& line : board.outline_lines) width = max_number(width, line.width);
  return width;
}

Fence read_fence(const CheckInput& input, const BoardModel& board) {
  const Json& args = input.args();
  Fence fence;
  fence.via_net = args["viaNet"].as_text();
  fence.nets = text_list(args["nets"]).value_or(std::vector<std::string>());
  fence.edge = args["edge"].is_true();
  fence.via = resolve_via_size(input);
  fence.clearance =
      max_number(arg_number_or_text(args, "clearance", 0.2), rules_clearance_mm(engine_rules(input)).value_or(0));
  fence.pitch = fence_pitch(args);
  const double widest = widest_track(board, NameSet(board.nets, fence.nets));
  fence.offset = arg_number_or_text(args, "offsetMm", widest * 0.5 + fence.clearance + fence.via.size * 0.5 + 0.1);
  fence.rim_to_edge = max_number(kRimToEdge, number_arg(args, "edgeClearanceMm"));
  const double usual_rim = max_number(0.5, fence.rim_to_edge + widest_outline_line(board) / 2 + kRoundingMm);
  fence.edge_inset = arg_number_or_text(args, "edgeInsetMm", usual_rim + fence.via.size * 0.5);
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

/// What the fence would short, and all pads: a via in one wicks its solder away.
bool is_foreign_copper(const RouteObstacle& copper, const NameSet& via_net) {
  if (copper.kind == RouteObstacle::kPad) return true;
  const Json& layer = (*copper.record->json)["layer"];
  if (layer.is_text() && !layer.as_text().ends_with(".Cu")) return false;
  return !via_net.contains(copper.net);
}

RouteObstacles foreign_copper(const BoardModel& board, const NameSet& via_net) {
  using Kind = RouteObstacle::Kind;
  std::vector<RouteObstacle> copper =
      board_copper(board, {Kind::kTrack, Kind::kArc, Kind::kVia, Kind::kPad, Kind::kDrawn});
  std::erase_if(copper, [&](const RouteObstacle& piece) { return !is_foreign_copper(piece, via_net); });
  for (RouteObstacle& piece : copper) {
    if (piece.kind != Kind::kPad) continue;
    const Pad& pad = static_cast<const Pad&>(*piece.record);
    piece.shape = CopperShape::disc(pad.at, max_number(std::hypot(pad.size_x, pad.size_y), pad.drill) / 2);
  }
  return RouteObstacles(std::move(copper));
}

/// The least distance between two vias of the fence.
double distance_apart(const Fence& fence) {
  double apart = 0.6 * fence.pitch;
  // With a wide pitch, vias on one side of a track would suppress those on the other.
  if (!fence.nets.empty()) apart = min_number(apart, 2 * fence.offset - kRoundingMm);
  return max_number(apart, fence.via.drill + kHoleWallMm);
}

/// The places where a via fits, in their order, each clear of those before it.
std::vector<Point> choose_places(const BoardModel& board, const Fence& fence, const std::vector<Point>& places) {
  const NameSet via_net(board.nets, {fence.via_net});
  const BoardArea area(board);
  const RouteObstacles copper = foreign_copper(board, via_net);
  std::vector<Point> vias;  // those of the fence's net that are there already, then the chosen ones
  for (const Via& via : board.vias) {
    if (via_net.contains(via.net)) vias.push_back(via.at);
  }
  const std::size_t existing = vias.size();
  const double radius = fence.via.size * 0.5;
  const double apart = distance_apart(fence);
  for (const Point p : places) {
    if (vias.size() - existing >= kMostVias) break;
    if (!area.holds(p, p, fence.rim_to_edge + radius)) continue;
    if (!copper.segment_clear_of_copper(kEveryLayer, p, p, fence.clearance + radius)) continue;
    if (std::any_of(vias.begin(), vias.end(), [&](Point via) { return distance(via, p) < apart; })) continue;
    vias.push_back({round_mm(p.x), round_mm(p.y)});
  }
  return {vias.begin() + static_cast<std::ptrdiff_t>(existing), vias.end()};
}

/// Null when the arguments name a fence, else the check's answer.
Json argument_problem(const Json& args, const BoardModel& board) {
  if (!args["viaNet"].is_text()) return engine_fail("bad_args", "viaNet is the net the fence ties to, usually GND");
  const std::string& via_net = args["viaNet"].as_text();
  const Json& nets = (*board.json)["nets"];
  const bool known = std::any_of(nets.items().begin(), nets.items().end(), [&](const Json& net) {
    return net.is_text() && ascii_iequals(net.as_text(), via_net);
  });
  if (!known) {
    Json problem = engine_fail("no_such_net", via_net + " is not a net on this board");
    problem.set("nets", nets);
    return problem;
  }
  if (!text_list(args["nets"]).value_or(std::vector<std::string>()).empty() || args["edge"].is_true()) return Json();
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
  const std::vector<Point> vias = choose_places(*board, fence, places);
  Json points = Json::array();
  for (const Point p : vias) points.push_back(point_pair(p));
  const Json planned = Json::object({{"vias", vias.size()},
                                     {"candidates", places.size()},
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
  return Json::object({{"success", true},
                       {"planned", planned},
                       {"apply", build_place_vias_plan(fence.via_net, vias, fence.via)},
                       {"_hint", kHint}});
}

}  // namespace eda
