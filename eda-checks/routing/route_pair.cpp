// route_pair: two coupled tracks on one layer for a differential pair.

#include <algorithm>
#include <array>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/impedance_solver.h"
#include "eda-checks/routing/polyline.h"

namespace eda {
namespace {

constexpr const char* kPlanHint =
    "A plan: send each routeNet entry to route_net (with expectedRevision: revision), then widthRule to add_rule so "
    "the board's default width rule does not flag the pair. skewMm is the length difference from the fan-outs and "
    "corners: net_lengths measures it routed, length_tune evens it.";
constexpr const char* kBlockedHint =
    "Nothing to apply while problems is not empty: add waypoints (via) that lead the pair out of the parts and round "
    "other copper, or change layer where the pair must cross, and plan again.";
constexpr const char* kPadsWanted = R"(from: {pos: "U1.3", neg: "U1.4"} and to: {pos, neg} name the pads at each end)";
constexpr const char* kCrossingFix =
    "the pads are on swapped sides at the two ends: route to a via pair and cross on another layer, or swap the pins";
constexpr const char* kCopperFix = "add waypoints (via) that lead the pair out of the part and round other copper";
constexpr const char* kEdgeFix = "add waypoints (via) that keep the pair on the board and off its edge";

// With this many waypoints a path has 1004 points and so 1003 pieces. find_crossing and
// compare_tracks compare piece with piece, up to about a million pairs each, so the cost grows
// with the square of the limit.
constexpr std::size_t kMostWaypoints = 1000;
// The arguments' names for the two tracks and for their two ends.
constexpr std::array<const char*, 2> kSides{"pos", "neg"}, kEnds{"from", "to"};

/// One of the pair's two tracks.
struct PairTrack {
  std::string net;
  std::array<std::string, 2> labels;  // of the pads at both ends, as the caller writes them
  // Null until read_pads, which refuses the request if one stays null; later steps read through
  // them unchecked.
  std::array<const Pad*, 2> pads{};
  Polyline path;
};

// What the caller asked for, checked. read_request fills in all but the paths, which draw_paths
// adds; the review and the answer need both.
struct PairRequest {
  PairRequest(const CheckInput& input, const BoardModel& board) : clearances(input, board, 0.15) {}

  std::array<PairTrack, 2> tracks;  // positive, negative
  std::string layer;
  double width = 0, gap = 0;  // mm
  Json sized_for;             // the impedance solver's answer
  Clearances clearances;
  double edge_clearance = 0;

  double track_clearance() const { return clearances.between(CopperKind::wire, CopperKind::wire); }
};

// Looks up the four pads by side and end. A missing name is refused at once, but an unknown pad
// only after all four are read, so that the message can name them all.
void read_pads(const Json& args, const BoardModel& board, PairRequest& request) {
  for (const std::size_t side : {0, 1}) {
    PairTrack& track = request.tracks[side];
    for (const std::size_t end : {0, 1}) {
      const std::optional<std::string> label = pad_arg(args[kEnds[end]], kSides[side]);
      if (!label) refuse("bad_args", kPadsWanted);
      track.labels[end] = *label;
      track.pads[end] = find_named_pad(board, *label);
    }
  }
  const auto& [pos, neg] = request.tracks;
  if (!pos.pads[0] || !pos.pads[1] || !neg.pads[0] || !neg.pads[1])
    refuse("no_such_pad", fill("one of {}, {}, {}, {} is not a pad on the board",
                               {pos.labels[0], neg.labels[0], pos.labels[1], neg.labels[1]}));
}

/// A track can't reach a surface pad on another layer.
void require_layer(const BoardModel& board, const PairRequest& request) {
  for (const PairTrack& track : request.tracks) {
    for (const std::size_t end : {0, 1}) {
      const Pad& pad = *track.pads[end];
      if (!is_through_pad(pad) && pad.layer > 0 && board.layer(pad) != request.layer)
        refuse("bad_args", fill("{} is on {}, not {}", {track.labels[end], board.layer(pad), request.layer}));
    }
  }
}

/// The solver's answer for the pair's layer; null when the stack-up doesn't tell.
Json solve_pair_size(const CheckInput& input, const std::string& layer, std::optional<double> gap) {
  const std::optional<double> ohms = exact_number(input.args(), "diffOhms");
  const std::vector<StackLayer> layers = read_stack_layers(engine_stack(input));
  const auto found = std::ranges::find(layers, layer, &StackLayer::board_layer);
  if (!ohms || found == layers.end()) return Json();
  // One layer goes in, so front() is its entry. A gap from the caller goes along, for the width to
  // be solved with it.
  const Json entry = solve_layer_widths({*found}, {std::nullopt, ohms, gap}).front();
  return entry["diffWidth"].is_number() && entry["diffGap"].is_number() ? entry : Json();
}

// The order matters: require_layer reads through the pads and compares them with the layer, and
// the solver needs the layer as well.
PairRequest read_request(const CheckInput& input, const BoardModel& board) {
  PairRequest request(input, board);
  const Json& args = input.args();
  for (const std::size_t side : {0, 1}) request.tracks[side].net = text_arg(args, kSides[side]);
  if (!arg_str(args, "pos") || !arg_str(args, "neg") || ascii_iequals(text_arg(args, "pos"), text_arg(args, "neg")))
    refuse("bad_args", "pos and neg are the pair's two nets");
  read_pads(args, board, request);
  request.layer = board_layer_of(engine_stack(input), text_arg(args, "layer", "F.Cu"));
  require_layer(board, request);

  const std::optional<double> width = exact_number(args, "width"), gap = exact_number(args, "gap");
  request.sized_for = solve_pair_size(input, request.layer, gap);
  // A width or gap from the caller goes before the solved one. The width is rounded here already,
  // so the paths and the checks use the value that route_net is sent.
  request.width = round_mm(width.value_or(request.sized_for["diffWidth"].as_double()));
  request.gap = gap.value_or(request.sized_for["diffGap"].as_double());
  // Negated so that a NaN is refused too, as is a width that rounds to 0.
  if (!(request.width > 0 && request.gap > 0))
    refuse("bad_args", "give width and gap (mm), or diffOhms with the stack to solve them");
  if (list_arg(args, "via").size() > kMostWaypoints)
    refuse("bad_args", fill("via takes up to {} waypoints", {std::to_string(kMostWaypoints)}));
  request.edge_clearance = edge_clearance(input, 0);
  return request;
}

Point middle(Point a, Point b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

/// Moves `end` towards `next` to leave room for the fan-out, where there is `room` for it.
Point pulled_in(Point end, Point next, double fan, double room) {
  const Point direction = unit_vector({next.x - end.x, next.y - end.y});
  // With a fan of 1 and 4 mm of room the end moves 1 mm; with 0.75 mm of room it moves 0.375 mm. A
  // negative fan moves nothing.
  const double length = fan < room ? max_number(fan, 0) : room / 2;  // farther on the pair would turn back
  return {end.x + length * direction.x, end.y + length * direction.y};
}

/// Both paths run beside one centre line, from the middle of the source pads to
/// the middle of the others.
void draw_paths(const Json& args, PairRequest& request) {
  auto& [pos, neg] = request.tracks;
  const Point start = middle(pos.pads[0]->at, neg.pads[0]->at);
  // Start and end are put in whatever the waypoints are, so the line has at least two points,
  // which center[1] and offset_polyline rely on.
  Polyline center{start};
  for (const std::vector<double>& waypoint : number_rows_arg(args, "via", 2))
    center.push_back({waypoint[0], waypoint[1]});
  center.push_back(middle(pos.pads[1]->at, neg.pads[1]->at));
  const Point ahead = unit_vector({center[1].x - start.x, center[1].y - start.y});

  const double fan = exact_number(args, "fanMm", 1.0);
  const double share = center.size() == 2 ? 0.5 : 1;  // a single piece has both fan-outs
  const std::size_t last = center.size() - 1;
  // Both rooms are measured before either end moves, or the first move would shorten the second
  // room on a single piece. Pad middles 1.5 mm apart have 0.75 mm each: a fan of 1 then moves both
  // ends by 0.375 and leaves 0.75 for the coupled part.
  const double room_at_start = distance(center[0], center[1]) * share;
  const double room_at_end = distance(center[last - 1], center[last]) * share;
  center[0] = pulled_in(center[0], center[1], fan, room_at_start);
  center[last] = pulled_in(center[last], center[last - 1], fan, room_at_end);

  const Point source = pos.pads[0]->at;
  // A cross product: 0 or more means left. Heading along +x from (0, 0), a positive pad at (0,
  // 0.5) gives 0.5 * 1 - 0 * 0 = 0.5, so left. Only the source end decides; with the pads the
  // other way round at the far end, the last pieces can cross, which find_crossing looks for.
  const bool pos_is_left = (source.y - start.y) * ahead.x - (source.x - start.x) * ahead.y >= 0;
  // Half the distance between the two tracks' middles: width 0.2 and gap 0.15 put each 0.175
  // aside, 0.35 from each other, which leaves 0.15 between their edges.
  const double aside = (request.width + request.gap) / 2 * (pos_is_left ? 1 : -1);
  pos.path = offset_polyline(center, aside);
  neg.path = offset_polyline(center, -aside);
  for (PairTrack& track : request.tracks) {
    for (Point& p : track.path) p = {round_mm(p.x), round_mm(p.y)};  // as they will be drawn
    // The pads are added after the offset and the rounding, so the path ends exactly on them and
    // its first and last pieces are the fan-outs.
    track.path.insert(track.path.begin(), track.pads[0]->at);
    track.path.push_back(track.pads[1]->at);
  }
}

/// What speaks against the plan, the crossing first.
class PairReview {
 public:
  // Keeps references to the board and the request, so both must outlive it, and the paths must be
  // drawn before problems() is called.
  PairReview(const BoardModel& board, const PairRequest& request)
      : board_(board),
        request_(request),
        layer_(board.layers.find(request.layer)),
        area_(board),
        copper_(board, board_copper(board), request.clearances) {}

  // Moves the list out, so ask once per review. A crossing is reported alone; otherwise there are
  // at most five problems: one with copper and one with the edge for each track, and one between
  // the two.
  Json problems() {
    const auto& [pos, neg] = request_.tracks;
    if (find_crossing(pos.path, neg.path)) return std::move(problems_);
    find_copper(pos);
    find_copper(neg);
    compare_tracks(pos, neg);
    find_edge(pos);
    find_edge(neg);
    return std::move(problems_);
  }

 private:
  /// Whether q lies to the left of the line from o to p; not on the line itself.
  static bool is_left(Point o, Point p, Point q) { return (p.x - o.x) * (q.y - o.y) > (p.y - o.y) * (q.x - o.x); }

  bool find_crossing(const Polyline& p, const Polyline& n) {
    for (const auto& [a, b] : line_pieces(p)) {
      for (const auto& [c, d] : line_pieces(n)) {
        // Pieces cross when each has its ends on different sides of the other, as (0, 0)-(2, 2)
        // and (0, 2)-(2, 0) do. Pieces on one common line have no end to the left and don't count.
        if (is_left(c, d, a) == is_left(c, d, b) || is_left(a, b, c) == is_left(a, b, d)) continue;
        problems_.push_back(
            Json::object({{"problem", "pair_crosses"}, {"at", point_pair(middle(a, b))}, {"fix", kCrossingFix}}));
        return true;
      }
    }
    return false;
  }

  void add_clearance_problem(const PairTrack& track, const char* problem, const std::string& with,
                             const std::string& with_net, double gap) {
    problems_.push_back(Json::object({{"problem", problem},
                                      {"net", track.net},
                                      {"with", with},
                                      {"withNet", with_net},
                                      {"gapMm", round_mm(max_number(gap, 0))},
                                      {"fix", kCopperFix}}));
  }

  /// The first copper of another net that the track comes too close to.
  void find_copper(const PairTrack& track) {
    const NewCopper copper{CopperKind::wire, track.pads[0]->net, request_.width};
    const double half_width = request_.width / 2;
    for (const auto& [a, b] : line_pieces(track.path)) {
      for (const CopperPiece* other : copper_.near(copper, layer_, a, b)) {
        // Only the track's own net is passed over, so the pads of its partner count as other
        // copper.
        if (ascii_iequals(board_.net(*other), track.net)) continue;
        const double apart = probe_segment_distance(other->shape, a, b);
        // The distance is taken from the middle of the track, so half its width comes on top of
        // the clearance: width 0.2 and clearance 0.15 need 0.25, less the tolerance. The gap
        // reported is from edge to edge.
        if (!(apart < half_width + copper_.apart(copper, *other) - kGapTolerance)) continue;
        const bool is_pad = other->kind == CopperPiece::kPad;
        add_clearance_problem(track, is_pad ? "over_a_pad" : "over_copper", copper_label(board_, *other),
                              board_.net(*other), apart - half_width);
        return;
      }
    }
  }

  /// Wide tracks meet where the pads stand closer than the pair runs.
  void compare_tracks(const PairTrack& pos, const PairTrack& neg) {
    double apart = kFarAway;
    for (const auto& [a, b] : line_pieces(pos.path))
      for (const auto& [c, d] : line_pieces(neg.path)) apart = min_number(apart, segment_distance(a, b, c, d));
    const double gap = apart - request_.width;
    // The smaller of the two is enough, or a pair meant to run closer than the track clearance
    // would be flagged for its own gap. With width 0.2, gap 0.1 and clearance 0.15, middles 0.3
    // apart pass, but fan-outs 0.25 apart leave 0.05 and are a problem.
    if (gap >= min_number(request_.gap, request_.track_clearance()) - kGapTolerance) return;
    add_clearance_problem(pos, "over_copper", "track", neg.net, gap);
  }

  void find_edge(const PairTrack& track) {
    if (board_.outline.size() < 3) return;
    for (const auto& [a, b] : line_pieces(track.path)) {
      // The piece a-b is the middle of the track, so the margin holds half the width as well.
      if (area_.holds(a, b, request_.width / 2 + request_.edge_clearance)) continue;
      problems_.push_back(Json::object(
          {{"problem", "off_the_board"}, {"net", track.net}, {"at", point_pair(middle(a, b))}, {"fix", kEdgeFix}}));
      return;
    }
  }

  const BoardModel& board_;
  const PairRequest& request_;
  NameId layer_;
  BoardArea area_;
  CopperIndex copper_;
  // An array from the start, so that a plan without problems answers with an empty list.
  Json problems_ = Json::array();
};

/// The arguments of route_net for one track.
Json route_net(const PairTrack& track, const PairRequest& request) {
  Json stops = Json::array({Json::object({{"pad", track.labels[0]}})});
  // The first and last points are left out: they are the pads, which go by name.
  for (std::size_t i = 1; i + 1 < track.path.size(); ++i) stops.push_back(route_point(track.path[i], request.layer));
  stops.push_back(Json::object({{"pad", track.labels[1]}}));
  return Json::object({{"net", track.net},
                       {"layer", request.layer},
                       {"width", round_mm(request.width)},
                       {"paths", Json::array({stops})}});
}

// One rule for both nets, with a tenth of play either way: 0.2 gives 0.18 to 0.22.
Json width_rule(const PairRequest& request) {
  const auto& [pos, neg] = request.tracks;
  return Json::object({{"kind", "width"},
                       {"name", fill("Pair {} {}", {pos.net, neg.net})},
                       {"scope1", fill("InNet('{}') Or InNet('{}')", {pos.net, neg.net})},
                       {"min", round_mm(request.width * 0.9)},
                       {"preferred", round_mm(request.width)},
                       {"max", round_mm(request.width * 1.1)}});
}

}  // namespace

// Reads the request, draws the paths, reviews them and answers, each step on the result of the one
// before. A blocked plan still carries its tracks, rule and lengths; success and errorCode mark
// it.
Json engine_route_pair(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  PairRequest request = read_request(input, board);
  draw_paths(input.args(), request);
  const Json problems = PairReview(board, request).problems();
  const bool blocked = !problems.empty();

  const auto& [pos, neg] = request.tracks;
  const double pos_length = polyline_length(pos.path), neg_length = polyline_length(neg.path);
  const Json lengths = Json::object({{pos.net, round_mm(pos_length)}, {neg.net, round_mm(neg_length)}});
  return Json::object({{"success", !blocked},
                       {"errorCode", blocked ? Json("pair_plan_blocked") : Json()},
                       {"error", blocked ? Json("the planned pair would run into copper or cross itself") : Json()},
                       {"problems", problems},
                       {"widthMm", round_mm(request.width)},
                       {"gapMm", round_mm(request.gap)},
                       {"sizedFor", request.sized_for},
                       {"layer", request.layer},
                       {"clearanceMm", request.track_clearance()},
                       {"routeNet", Json::array({route_net(pos, request), route_net(neg, request)})},
                       {"widthRule", width_rule(request)},
                       {"lengthsMm", lengths},
                       {"skewMm", round_mm(std::abs(pos_length - neg_length))},
                       {"revision", board.revision()},
                       {"_hint", blocked ? kBlockedHint : kPlanHint}});
}

}  // namespace eda
