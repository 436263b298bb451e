// length_tune: a serpentine in place of one straight track, to make a net longer.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/net_lengths.h"
#include "eda-checks/routing/polyline.h"

namespace eda {
namespace {

// Plans a serpentine that replaces one straight track so that its net reaches a target length; the
// board itself is not changed. The request is read and measured first, then each track of the net,
// longest first, is tried with the fewest bumps that the amplitude limit allows. Only when none
// takes them does a second pass try more and lower bumps. TuneSpace judges each candidate against
// the board's edges, other nets' copper and the net's own, and the first that fits becomes the
// answer.
constexpr const char* kPlanHint =
    "A plan: remove the one track in `remove` and route `routeNet` in its place, in one undo step, with "
    "expectedRevision: revision. net_lengths then shows the new length; every bump keeps clearanceMm from other nets' "
    "pads, routed tracks and vias.";
constexpr const char* kNoRoomHint =
    "Raise maxAmplitudeMm for fewer, higher bumps, or reroute the net with a longer straight run in open space.";
constexpr const char* kLongEnoughHint =
    "Already at or past the target: tuning only lengthens. Shorten the other net, or route this one more directly.";
constexpr const char* kTooShort = "too short for the bumps this needs at this amplitude";
constexpr const char* kNoClearRoom = "no clear room on either side for the bumps";

// A net that is short by no more than about this counts as long enough.
constexpr double kLeastShortfall = 0.01;  // mm
// More bumps than this come from a mistake in the arguments.
constexpr double kMostBumps = 10'000;

struct TuneRequest {
  TuneRequest(const CheckInput& input, const BoardModel& board) : clearances(input, board, 0.2) {}

  std::string net;
  double length = 0, target = 0;  // mm
  Clearances clearances;
  double edge_clearance = 0;
  // Empty when the caller names no pitch; pitch_on then derives one from the width of each track.
  std::optional<double> pitch;
  double most_amplitude = 0;

  double track_clearance() const { return clearances.between(CopperKind::wire, CopperKind::wire); }
  // Negative when the net is already longer than its target.
  double need() const { return target - length; }
};

/// Rectangular bumps along a track, all on one side of it.
struct Serpentine {
  // Points into the board's tracks, which must outlive the serpentine.
  const Track* track;
  int bumps;
  // The pitch runs from one bump's rise to the next one's; the bump itself takes half of it.
  double amplitude, pitch;
  bool left;
  Polyline points;
};

TuneRequest read_request(const CheckInput& input, const BoardModel& board) {
  TuneRequest request(input, board);
  const Json& args = input.args();
  if (!arg_str(args, "net")) refuse("bad_args", "net is the net to lengthen");
  request.net = text_arg(args, "net");
  const NetLengths lengths = measure_net_lengths(board);
  const std::optional<double> length = find_net_length(lengths, request.net);
  // The code below dereferences length and target unchecked, so it relies on refuse not returning.
  if (!length) refuse("not_routed", fill("{} has no routed track", {request.net}));
  std::optional<double> target = arg_number(args, "targetMm");
  if (!target) {
    // matchTo is looked at only when targetMm is missing, so an explicit length wins over a net to
    // match.
    const std::optional<std::string> match = opt_text_member(args, "matchTo");
    if (!match) refuse("bad_args", "targetMm (mm) or matchTo (a net) says how long it should be");
    target = find_net_length(lengths, *match);
    if (!target) refuse("not_routed", fill("{} has no routed track to match", {*match}));
  }
  request.length = *length;
  request.target = *target;
  request.edge_clearance = edge_clearance(input, 0);
  request.pitch = exact_number(args, "pitchMm");
  request.most_amplitude = length_arg(args, "maxAmplitudeMm", 3.0);
  return request;
}

/// What the serpentine may not touch.
class TuneSpace {
 public:
  TuneSpace(const BoardModel& board, const TuneRequest& request)
      : board_(board),
        request_(request),
        own_net_(board.nets, {request.net}),
        area_(board),
        others_(board, copper_beside(board, own_net_), request.clearances),
        own_(board, copper_on(board, own_net_), request.clearances) {}

  const NameSet& own_net() const { return own_net_; }

  bool fits(const Serpentine& serpentine) const {
    const Track& track = *serpentine.track;
    // Each piece is tested where the plan will put it, after rounding, so that rounding cannot eat
    // into the clearance.
    for (const auto& [a, b] : line_pieces(serpentine.points))
      if (!is_clear_of_others(track, as_drawn(a, track), as_drawn(b, track))) return false;
    return keeps_connections(serpentine);
  }

 private:
  /// The plan gives all but the track's own ends to 0.001 mm.
  static Point as_drawn(Point p, const Track& track) {
    // plan_answer writes the two ends unrounded as well; the test and the plan have to treat them
    // alike.
    const bool is_end = distance(p, track.start) < kGapTolerance || distance(p, track.end) < kGapTolerance;
    return is_end ? p : Point{round_mm(p.x), round_mm(p.y)};
  }

  bool is_clear_of_others(const Track& track, Point a, Point b) const {
    // An outline of fewer than three points bounds no area, so the edge test is left out; with it,
    // a board without an outline would turn every place down. Half the width is added because a
    // and b lie on the centre line.
    if (board_.outline.size() >= 3 && !area_.holds(a, b, request_.edge_clearance + track.width / 2)) return false;
    return others_.has_room({CopperKind::wire, track.net, track.width}, track.layer, a, b);
  }

  /// The net's own copper joins the serpentine where it joined the track, and
  /// nowhere else: a short cut would take the length away again.
  bool keeps_connections(const Serpentine& serpentine) const {
    const Track& track = *serpentine.track;
    // Copper within half a width of the centre line touches the track; the tolerance lets copper
    // that just meets it count as joined.
    const double reach = track.width / 2 + kGapTolerance;
    for (const CopperPiece* other : own_.near(track.layer, ring_bounds(serpentine.points).grown(reach))) {
      // The track to be replaced is part of the net's own copper and would touch its serpentine,
      // so it has to be skipped.
      if (other->record == &track) continue;
      double to_straight = kFarAway, to_bumps = kFarAway;
      for (const auto& [a, b] : line_pieces(serpentine.points)) {
        // A piece is straight only when both ends lie on the old track. A rise or fall has one end
        // there, so it belongs to the bumps.
        const bool straight = point_segment_distance(a, track.start, track.end) < kGapTolerance &&
                              point_segment_distance(b, track.start, track.end) < kGapTolerance;
        double& least = straight ? to_straight : to_bumps;
        least = min_number(least, probe_segment_distance(other->shape, a, b));
      }
      // Overlap with a bump is refused even for copper that joined the old track there, such as a
      // via at the foot of a rise.
      if (to_bumps < track.width / 2 - kGapTolerance) return false;
      const bool joined = probe_segment_distance(other->shape, track.start, track.end) <= reach;
      // A branch that met the old track below the top of a bump would lose its contact, as the
      // straight piece there is gone.
      if (joined && to_straight > reach) return false;
    }
    return true;
  }

  // Board and request are held by reference, so both must outlive this object.
  const BoardModel& board_;
  const TuneRequest& request_;
  // Must stay declared before the two indexes: members are initialised in the order of
  // declaration, and both are built from it.
  NameSet own_net_;
  BoardArea area_;
  CopperIndex others_, own_;
};

/// The bumps stand in the middle of the track, `bumps` of them on one side.
Serpentine serpentine_on(const Track& track, double need, int bumps, double pitch, bool left) {
  // Each bump adds a rise and a fall, twice its amplitude: 3 mm more in 2 bumps needs 3 / 4 = 0.75
  // mm of height. The length is not 0 here, because bump_counts turns such tracks away before.
  const double length = distance(track.start, track.end), amplitude = need / (2 * bumps);
  const Point u{(track.end.x - track.start.x) / length, (track.end.y - track.start.y) / length};
  // The direction turned by a quarter either way: for u = (1, 0), left gives (0, 1) and right
  // gives (0, -1).
  const Point n = left ? Point{-u.y, u.x} : Point{u.y, -u.x};
  Serpentine serpentine{&track, bumps, amplitude, pitch, left, {track.start}};
  const auto add = [&](Point p) {
    const Point last = serpentine.points.back();
    // Leaves out a point that falls on the one before it, which would make a piece of no length.
    if (std::abs(p.x - last.x) > 1e-9 || std::abs(p.y - last.y) > 1e-9) serpentine.points.push_back(p);
  };
  const auto at = [&](double along, double up) {
    return Point{track.start.x + along * u.x + up * n.x, track.start.y + along * u.y + up * n.y};
  };
  // Since bump_counts keeps four widths of the track free, at least two remain before the first
  // bump. A 10 mm track of 0.2 mm at a pitch of 1.2 takes up to floor(9.2 / 1.2) = 7 bumps, and
  // first is (10 - 8.4) / 2 = 0.8.
  const double first = (length - bumps * pitch) / 2;
  for (int k = 0; k < bumps; ++k) {
    const double rise = first + k * pitch, fall = rise + pitch / 2;
    for (const Point p : {at(rise, 0), at(rise, amplitude), at(fall, amplitude), at(fall, 0)}) add(p);
  }
  add(track.end);
  return serpentine;
}

double pitch_on(const Track& track, const TuneRequest& request) {
  const double width = track.width, clearance = request.track_clearance();
  // The legs stand half a pitch apart, centre to centre, so the gap between them is one width or
  // two clearances, whichever is more. Width 0.2 and clearance 0.15 give max(0.8, 1.0) = 1.0: legs
  // 0.5 apart with 0.3 between them.
  const double pitch = request.pitch.value_or(max_number(4 * width, 2 * width + 4 * clearance));
  // A requested pitch that is too small is replaced, not refused; the new one leaves exactly one
  // clearance between the legs.
  return pitch < 2 * width ? 2 * (width + clearance) : pitch;  // closer legs would run into each other
}

/// Whole numbers, held as doubles so that no argument overflows them.
struct BumpCounts {
  double least, most;
};

/// As few as their greatest height allows, and as many as the track's length does. Lower bumps need less room beside
/// the track, but below its width they would be lost in it. Nothing when the track is too short for the fewest.
std::optional<BumpCounts> bump_counts(const Track& track, const TuneRequest& request) {
  // A need of 10 mm with at most 3 mm of height takes ceil(10 / 6) = 2 bumps, which then are 2.5
  // mm high.
  const double least = max_number(std::ceil(request.need() / (2 * request.most_amplitude)), 1);
  const double fitting = std::floor((distance(track.start, track.end) - 4 * track.width) / pitch_on(track, request));
  // A height limit of 0 would make least infinite, and that fails here as well.
  if (!(least <= min_number(fitting, kMostBumps))) return std::nullopt;
  // Keeps the bumps at least as high as the track is wide: a need of 2 mm at a width of 0.25
  // allows 4 bumps of 0.25 mm.
  const double as_high_as_wide = std::floor(request.need() / (2 * track.width));
  // The fewest bumps stay allowed even when they are lower than the track is wide, so most never
  // falls below least.
  return BumpCounts{least, max_number(least, min_number(fitting, as_high_as_wide))};
}

/// With this many bumps, on the side that has room for them; nothing when there is none.
std::optional<Serpentine> tune_track(const TuneSpace& space, const Track& track, const TuneRequest& request,
                                     double bumps) {
  // The left side is tried first and wins when both have room.
  for (const bool left : {true, false}) {
    Serpentine serpentine =
        serpentine_on(track, request.need(), static_cast<int>(bumps), pitch_on(track, request), left);
    if (space.fits(serpentine)) return serpentine;
  }
  return std::nullopt;
}

/// The longest first.
std::vector<const Track*> tracks_of(const BoardModel& board, const NameSet& net) {
  std::vector<const Track*> tracks;
  for (const Track& track : board.tracks) {
    if (track.net > 0 && track.ref == 0 && net.contains(track.net)) tracks.push_back(&track);
  }
  // Long tracks have room for the most bumps. Tracks of equal length keep the board's order, so
  // the same board gives the same plan.
  std::ranges::stable_sort(
      tracks, [](const Track* a, const Track* b) { return distance(a->start, a->end) > distance(b->start, b->end); });
  return tracks;
}

std::string layer_of(const BoardModel& board, const Track& track) {
  return track.layer < 0 ? "F.Cu" : board.layer(track);
}

Json ends_of(const Track& track) { return Json::array({point_pair(track.start), point_pair(track.end)}); }

// Keeps the full precision, for ends that must match the board's copper: in the new path, and in
// the track to remove.
Json exact_point(Point p) { return Json::object({{"x", p.x}, {"y", p.y}}); }

Json plan_answer(const BoardModel& board, const TuneRequest& request, const Serpentine& serpentine) {
  const Track& track = *serpentine.track;
  const std::string layer = layer_of(board, track);
  // Measured along the path itself, not taken over from need(), so expectedMm tells what the drawn
  // shape gives.
  const double adds = polyline_length(serpentine.points) - distance(track.start, track.end);
  Json path = Json::array();
  for (const Point p : serpentine.points) path.push_back(route_point(p, layer));
  // The tracks that it joins end at the very places where the old one did.
  path.mutable_items().front().merge(exact_point(track.start));
  path.mutable_items().back().merge(exact_point(track.end));
  const Json plan = Json::object({{"layer", layer},
                                  {"replaces", ends_of(track)},
                                  {"bumps", serpentine.bumps},
                                  {"amplitudeMm", round_mm(serpentine.amplitude)},
                                  {"pitchMm", round_mm(serpentine.pitch)},
                                  {"side", serpentine.left ? "left" : "right"},
                                  {"addsMm", round_mm(adds)}});
  const Json removed = Json::object(
      {{"net", request.net}, {"layer", layer}, {"start", exact_point(track.start)}, {"end", exact_point(track.end)}});
  return Json::object(
      {{"success", true},
       {"changed", false},
       {"net", request.net},
       {"lengthMm", request.length},
       {"targetMm", round_mm(request.target)},
       {"expectedMm", round_mm(request.length + adds)},
       {"clearanceMm", request.track_clearance()},
       {"plan", plan},
       {"remove", Json::object({{"tracks", Json::array({removed})}})},
       {"routeNet",
        Json::object({{"net", request.net}, {"layer", layer}, {"width", track.width}, {"paths", Json::array({path})}})},
       {"revision", board.revision()},
       {"_hint", kPlanHint}});
}

// The reasons in tried come from the first pass alone: they tell why a track failed with its
// fewest bumps, not what became of the lower ones.
Json no_room(const TuneRequest& request, const Json& tried) {
  const std::string error =
      fill("no track of {} has room for {} mm more", {request.net, fixed_text(request.need(), 2)});
  return Json::object({{"success", false},
                       {"errorCode", "no_room"},
                       {"error", error},
                       {"lengthMm", request.length},
                       {"targetMm", round_mm(request.target)},
                       {"tried", tried},
                       {"_hint", kNoRoomHint}});
}

}  // namespace

Json engine_length_tune(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const TuneRequest request = read_request(input, board);
  // Written as a negation so that a need that is not a number ends here too. From here on need()
  // is positive, which the amplitude and the bump counts rely on.
  if (!(request.need() > kLeastShortfall + kGapTolerance)) {
    return Json::object({{"success", true},
                         {"changed", false},
                         {"net", request.net},
                         {"lengthMm", request.length},
                         {"targetMm", round_mm(request.target)},
                         {"_hint", kLongEnoughHint}});
  }
  const TuneSpace space(board, request);
  const std::vector<const Track*> tracks = tracks_of(board, space.own_net());
  Json tried = Json::array();
  for (const Track* track : tracks) {
    const std::optional<BumpCounts> bumps = bump_counts(*track, request);
    if (bumps) {
      // Every track gets its fewest bumps before any gets more, so a few high bumps on a shorter
      // track are preferred to many low ones on the longest.
      const auto serpentine = tune_track(space, *track, request, bumps->least);
      if (serpentine) return plan_answer(board, request, *serpentine);
    }
    tried.push_back(Json::object({{"track", ends_of(*track)}, {"why", bumps ? kNoClearRoom : kTooShort}}));
  }
  // No track has room for the highest bumps that are allowed: lower ones may fit.
  for (const Track* track : tracks) {
    const std::optional<BumpCounts> counts = bump_counts(*track, request);
    if (!counts) continue;
    // Starts one above the count that the first pass has tried. With a need of 4 mm and one bump
    // of 2 mm refused, two of 1 mm come next, then three of about 0.67 mm.
    for (double bumps = counts->least + 1; bumps <= counts->most; ++bumps) {
      const auto serpentine = tune_track(space, *track, request, bumps);
      if (serpentine) return plan_answer(board, request, *serpentine);
    }
  }
  return no_room(request, tried);
}

}  // namespace eda
