// plan_fanout: how every pad of a BGA, QFN or QFP leaves the part, before any track is drawn.

#include <algorithm>
#include <map>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/base/parts.h"
#include "eda-checks/base/vias_in_pads.h"
#include "eda-checks/checks.h"
#include "eda-checks/placement/fanout_copper.h"
#include "eda-checks/placement/fanout_package.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan only: send each call to route_net with expectedRevision: revision. conflicts lists vias and stubs closer "
    "than clearanceMm to another net's pad, track, arc or via (vias on every layer, stubs on the part's side): apply "
    "nothing while it is not empty. Pins already reached by their net's copper are skipped (includeRouted plans them "
    "anyway); the exposed-pad grid steps round holes already there. crossesPours names other nets' pours the plan runs "
    "into: repour BEFORE running DRC (until then the pour's pieces read as shorts), then check that none of them split "
    "(splitNets). Via-in-pad needs filled and capped vias: tell the user first.";

constexpr const char* kNoBoard = "its way out would leave the board or come too close to its edge";

// Slack for comparing millimetres held as doubles: a pitch that comes out as 0.7999999999 still
// counts as 0.8.
constexpr double kRounding = 1e-9;
constexpr int kMostThermalVias = 100;  // along one side of an exposed pad

// Escape ends are rounded before use, so the piece that is reviewed and the waypoint in the call
// share the same coordinates.
Point as_drawn(Point p) { return {round_mm(p.x), round_mm(p.y)}; }

// Stubs run on side, the part's own copper layer; a via leads to escape. The caller can name
// escape freely, so it has to be looked up in copper before planning starts.
struct Layers {
  std::vector<std::string> copper;
  std::string side, escape;
};

struct Settings {
  ViaSize via;
  // rings.outer, once rounded, becomes via.size; rings.inner is the diameter that counts on inner
  // layers.
  ViaRings rings;
  double width, stub;
  double clearance;  // between vias and pads
  double edge_clearance;
  double dogbone_room;  // between a via amid four balls and each of them
  bool dogbone_fits;
  std::string requested_style;
  bool via_in_pad;
  bool via_on_leads, include_routed, surface_outer_ring;
};

// Without escapeLayer the way out is the first layer in the copper list whose name starts with In.
// A board that has none falls back to the opposite outer layer, so a part on F.Cu escapes to B.Cu.
Layers choose_layers(const BoardModel& board, const CheckInput& input, const PlacedPart& part) {
  Layers layers{copper_layer_names(board, engine_stack(input)), part.bottom ? "B.Cu" : "F.Cu", ""};
  const auto inner =
      std::ranges::find_if(layers.copper, [](const std::string& layer) { return layer.starts_with("In"); });
  const std::string opposite = part.bottom ? "F.Cu" : "B.Cu";
  layers.escape = text_arg(input.args(), "escapeLayer", inner == layers.copper.end() ? opposite : *inner);
  return layers;
}

// Finer pitches get smaller vias: 0.5 mm gives 0.4, 0.8 gives 0.45 and 1.0 gives 0.6. The slack
// makes a pitch of exactly 0.8 or 1 take the larger size.
double default_via_size(double pitch) {
  if (pitch < 0.8 - kRounding) return 0.4;
  return pitch < 1 - kRounding ? 0.45 : 0.6;
}

/// Nothing goes below what the board's rules allow.
Settings read_settings(const CheckInput& input, const PackageLayout& package, const Clearances& clearances) {
  const Json& args = input.args();
  const double pitch = package.pitch;
  Settings settings;
  settings.via.size = exact_number(args, args.contains("viaMm") ? "viaMm" : "viaSizeMm", default_via_size(pitch));
  const Json::Array& rules = engine_rules(input);
  // The default drill follows the size asked for, before the rings can change it: 0.3 above 0.45
  // mm, otherwise 0.2. The hole size rule then lifts a smaller value, the caller's included.
  settings.via.drill = max_number(exact_number(args, "viaDrillMm", settings.via.size > 0.45 ? 0.3 : 0.2),
                                  least_allowed_mm(rules, "hole size"));
  // Size and drill must be settled before the rings are worked out. The outer ring then replaces
  // the size, so the dogbone room, the pieces and the calls below all use the resulting via.
  settings.rings = via_rings(input, settings.via.size, settings.via.drill);
  settings.via.size = round_mm(settings.rings.outer);
  settings.width =
      max_number(length_arg(args, "widthMm", pitch < 0.8 - kRounding ? 0.1 : 0.15), least_allowed_mm(rules, "width"));
  settings.clearance = clearances.between(CopperKind::via, CopperKind::pad);
  settings.edge_clearance = edge_clearance(input, 0);
  settings.stub = length_arg(args, "stubMm", 0.4);
  // The middle of four balls is pitch / sqrt(2) from each; half a ball and half a via come off
  // that. At 0.8 mm pitch with 0.4 mm balls and a 0.45 mm via, about 0.566 - 0.2 - 0.225 = 0.141
  // mm is left: enough for a clearance of 0.1, too little for 0.15. An unknown ball size counts as
  // 0.
  settings.dogbone_room = round_mm(pitch / std::sqrt(2) - package.ball_size.value_or(0) / 2 - settings.via.size / 2);
  settings.dogbone_fits = settings.dogbone_room + kRounding >= settings.clearance;
  const std::string style = text_arg(args, "style", "auto");
  settings.requested_style = ascii_lower(style);
  if (!is_one_of(settings.requested_style, {"auto", "dogbone", "via-in-pad"}))
    throw BadArgument("style", fill("is auto, dogbone or via-in-pad, not {}", {style}));
  // auto takes dogbones whenever they fit. An explicit dogbone is kept even when it does not, and
  // warnings() then says so.
  settings.via_in_pad =
      settings.requested_style == "auto" ? !settings.dogbone_fits : settings.requested_style == "via-in-pad";
  settings.via_on_leads = args["viaPerimeter"].is_true();
  settings.include_routed = args["includeRouted"].is_true();
  // On unless the argument is literally false, while the two flags above are off unless literally
  // true.
  settings.surface_outer_ring = !args["surfaceOuterRing"].is_false();
  return settings;
}

/// The plan as it grows, pad by pad.
class FanoutPlanner {
 public:
  // Keeps references to the board, package, layers and settings, so these have to outlive the
  // planner. The copper index is filled from the board alone; planned pieces are gathered in
  // pieces_ instead.
  FanoutPlanner(const BoardModel& board, const PackageLayout& package, const Layers& layers, const Settings& settings,
                const Clearances& clearances)
      : board_(board),
        package_(package),
        layers_(layers),
        settings_(settings),
        area_(board),
        copper_(board, board_copper(board), clearances),
        holes_(board, 0),
        side_layer_(board.layers.find(layers.side)) {}

  // Has to run once, before review(), via_count(), pads() or calls() are read: they have nothing
  // to report until then, and a second run would append the whole plan again.
  void plan() {
    for (const Pad* pad : package_.balls) plan_ball_or_lead(*pad);
    const std::vector<HoleDisc> holes = collect_hole_discs(board_);
    for (const Pad* pad : package_.exposed) {
      // An exposed pad without a net gets neither vias nor an entry.
      if (pad->net > 0) plan_thermal_vias(*pad, holes);
    }
  }

  FanoutReview review() const { return review_fanout_plan(pieces_, settings_.rings, copper_, board_, layers_.side); }
  std::int64_t via_count() const {
    return std::ranges::count_if(pieces_, [](const PlannedPiece& piece) { return piece.is_via; });
  }
  const Json& pads() const { return entries_; }

  /// The arguments of route_net, one set for each net.
  Json calls() const {
    // The map is sorted by net name, so the same plan gives its calls in the same order.
    Json calls = Json::array();
    for (const auto& [net, paths] : net_paths_) {
      calls.push_back(Json::object({{"net", net},
                                    {"layer", layers_.side},
                                    {"width", settings_.width},
                                    {"viaSize", settings_.via.size},
                                    {"viaDrill", settings_.via.drill},
                                    {"paths", paths}}));
    }
    return calls;
  }

 private:
  Json entry(const Pad& pad, std::initializer_list<Json::Member> members) const {
    Json entry = Json::object({{"pad", pad_label(board_, pad)}, {"net", board_.net(pad)}});
    for (const auto& [key, value] : members) entry.set(key, value);
    return entry;
  }
  Json pad_waypoint(const Pad& pad) const { return Json::object({{"pad", pad_label(board_, pad)}}); }
  Json on_side(Point p) const { return route_point(p, layers_.side); }
  Json on_escape(Point p) const { return route_point(p, layers_.escape); }

  // Three records grow side by side: pieces_ for the geometric review, net_paths_ for the calls
  // and entries_ for the answer. Copper added to the paths but not here would be drawn without
  // being reviewed.
  void add_piece(const Pad& pad, bool is_via, CopperShape shape) {
    pieces_.push_back({pad_label(board_, pad), pad.net, is_via, std::move(shape)});
  }
  void add_path(const Pad& pad, Json path) {
    Json& paths = net_paths_.try_emplace(board_.net(pad), Json::array()).first->second;
    paths.push_back(std::move(path));
  }
  void add_stub(const Pad& pad, Point end) {
    add_piece(pad, false, CopperShape::stadium(pad.at, end, settings_.width / 2));
  }
  void add_surface_escape(const Pad& pad, Point end, Json entry) {
    add_stub(pad, end);
    add_path(pad, Json::array({pad_waypoint(pad), on_side(end)}));
    entries_.push_back(std::move(entry));
  }
  // Adds no stub: dogbones and leads call add_stub first, and a via in the pad has none. The disc
  // has the outer diameter; the review swaps in the inner ring where that counts.
  void add_via_escape(const Pad& pad, Point via, Json path, Json entry) {
    add_piece(pad, true, CopperShape::disc(via, settings_.via.size / 2));
    add_path(pad, std::move(path));
    entries_.push_back(std::move(entry));
  }

  /// `offset` in the package's directions.
  Point beside(const Pad& pad, Point offset) const {
    offset = turned(offset, package_.turn);
    return as_drawn({pad.at.x + offset.x, pad.at.y + offset.y});
  }

  /// Whether its hole would meet another one, as beside a second ground pad that is close.
  bool meets_hole(Point via) const {
    // Board holes are looked up in the index, planned vias in pieces_. Planned vias share one
    // drill, so their holes overlap when the centres are closer than that: with 0.3 mm, vias 0.25
    // mm apart meet and vias 0.3 mm apart do not.
    return !holes_.has_room(via, settings_.via.drill) || std::ranges::any_of(pieces_, [&](const PlannedPiece& piece) {
      return piece.is_via && distance(piece.shape.a, via) < settings_.via.drill - kGapTolerance;
    });
  }

  /// Whether a stub from the pad, or a via at its end, would leave the board or come too close to its edge.
  bool leaves_board(const Pad& pad, Point end, double width) const {
    // Fewer than three points enclose no area, so no escape is refused.
    if (board_.outline.size() < 3) return false;
    // The stub is tested over its whole length at track width. Its end must also keep the edge
    // clearance plus half of width, which is the track's for a surface end and the inner ring's
    // for a via.
    return !area_.is_clear_of_edges(pad.at, end, settings_.width / 2) ||
           !area_.holds(end, end, settings_.edge_clearance + width / 2);
  }
  void skip(const Pad& pad, const char* why) { entries_.push_back(entry(pad, {{"action", "skip"}, {"why", why}})); }

  // Leaves exactly one entry for the pad, whichever branch it takes. The net is tested first
  // because the routed test looks for copper of the pad's own net.
  void plan_ball_or_lead(const Pad& pad) {
    if (pad.net <= 0) {
      skip(pad, "no net");
    } else if (!settings_.include_routed && is_pad_routed(pad, side_layer_, copper_)) {
      skip(pad, "already routed");
    } else if (package_.is_bga) {
      plan_ball(pad);
    } else {
      plan_lead(pad);
    }
  }

  void plan_ball(const Pad& pad) {
    const double pitch = package_.pitch;
    const std::int64_t ring = ball_ring(package_, pad.at);
    // Ring 0 leaves on the part's own layer without a via, on a stub one pitch long: at 0.8 mm, a
    // ball at (10, 5) leaving towards +x ends at (10.8, 5).
    if (ring == 0 && settings_.surface_outer_ring) {
      const Escape out = way_out(package_, pad.at);
      const Point end = as_drawn({pad.at.x + pitch * out.dx, pad.at.y + pitch * out.dy});
      if (leaves_board(pad, end, settings_.width)) return skip(pad, kNoBoard);
      add_surface_escape(
          pad, end,
          entry(pad, {{"ring", ring}, {"action", "surface"}, {"layer", layers_.side}, {"stubEnd", point_pair(end)}}));
    } else if (settings_.via_in_pad) {
      // Two waypoints at one position on different layers stand for the via; no track is needed on
      // the part's side.
      add_via_escape(pad, as_drawn(pad.at), Json::array({on_side(pad.at), on_escape(pad.at)}),
                     entry(pad, {{"ring", ring},
                                 {"action", "via-in-pad"},
                                 {"layer", layers_.escape},
                                 {"via", point_pair(pad.at)},
                                 {"note", kViaInPadNote}}));
    } else {
      // Away from the centre; a ball on a centre line goes to the positive side.
      const Point ball = in_package(package_, pad.at);
      // Half a pitch along both package axes puts the via amid four balls, the place dogbone_room
      // is measured for. At 0.8 mm pitch a ball at (-1.2, 0.4) gets the offset (-0.4, 0.4).
      const Point via =
          beside(pad, {(ball.x < -kRounding ? -pitch : pitch) / 2, (ball.y < -kRounding ? -pitch : pitch) / 2});
      if (leaves_board(pad, via, settings_.rings.inner)) return skip(pad, kNoBoard);
      add_stub(pad, via);
      add_via_escape(
          pad, via, Json::array({pad_waypoint(pad), on_side(via), on_escape(via)}),
          entry(pad, {{"ring", ring}, {"action", "dogbone"}, {"layer", layers_.escape}, {"via", point_pair(via)}}));
    }
  }

  void plan_lead(const Pad& pad) {
    const Escape out = way_out(package_, pad.at);
    // The outward direction in the pad's own axes tells which of its sizes counts. A 0.3 by 1.5 mm
    // pad turned by 90 degrees and leaving along x has its y size in that direction, so reach is
    // 1.5 / 2 = 0.75 mm and a 0.4 mm stub ends 1.15 mm from the pad's middle.
    const Point along = turned({out.dx, out.dy}, -pad.rotation);
    const double reach = (std::abs(along.x) * pad.size_x + std::abs(along.y) * pad.size_y) / 2;
    const auto stub_end = [&](double beyond) {
      const double length = reach + settings_.stub + beyond;
      return as_drawn({pad.at.x + out.dx * length, pad.at.y + out.dy * length});
    };
    // The stub is as long as asked up to the edge of the via, not to its middle.
    const Point via = stub_end(settings_.via.size / 2);
    // A via whose hole would meet another one is dropped for a plain surface stub, so the lead
    // still gets a way out. The end then moves back by half a via.
    const bool with_via = (settings_.via_on_leads || is_ground_name(board_.net(pad))) && !meets_hole(via);
    const Point end = with_via ? via : stub_end(0);
    if (leaves_board(pad, end, with_via ? settings_.rings.inner : settings_.width)) return skip(pad, kNoBoard);
    if (!with_via) {
      return add_surface_escape(
          pad, end,
          entry(pad,
                {{"edge", out.side}, {"action", "surface"}, {"layer", layers_.side}, {"stubEnd", point_pair(end)}}));
    }
    add_stub(pad, end);
    add_via_escape(
        pad, end, Json::array({pad_waypoint(pad), on_side(end), on_escape(end)}),
        entry(pad, {{"edge", out.side}, {"action", "stub+via"}, {"layer", layers_.escape}, {"via", point_pair(end)}}));
  }

  /// A grid centred on the exposed pad, without the places where there is a hole already.
  void plan_thermal_vias(const Pad& pad, const std::vector<HoleDisc>& holes) {
    // Leaves 0.5 mm between via edges and at least 1 mm between centres: a 0.45 mm via gives a
    // pitch of 1.0, a 0.6 mm via 1.1.
    const double size = settings_.via.size, pitch = std::max(size + 0.5, 1.0);
    // The grid follows the package's directions. When the pad is a quarter turn from them, its
    // size_x runs along the package's y and the two extents change places.
    const bool lies_across = is_quarter_turn(pad.rotation - package_.turn);
    const auto count_along = [&](double extent) {
      // One via, plus one for each further whole pitch that fits: 3.3 mm with 0.45 mm vias at 1 mm
      // gives floor(2.85) + 1 = 3. A pad narrower than the via still gets one, and clamping before
      // the cast keeps the value within int.
      return static_cast<int>(std::clamp(std::floor((extent - size) / pitch) + 1, 1.0, double{kMostThermalVias}));
    };
    const int columns = count_along(lies_across ? pad.size_y : pad.size_x);
    const int rows = count_along(lies_across ? pad.size_x : pad.size_y);
    Json vias = Json::array();
    int kept_clear = 0;
    for (int column = 0; column < columns; ++column) {
      for (int row = 0; row < rows; ++row) {
        const Point at = beside(pad, {pitch * (column - (columns - 1) / 2.0), pitch * (row - (rows - 1) / 2.0)});
        // The radius takes in the copper round the hole, not just the drill: beside a 0.6 mm via,
        // a 0.45 mm one needs 0.3 + 0.225 + 0.2 = 0.725 mm between centres at a clearance of 0.2.
        const bool is_taken = std::ranges::any_of(holes, [&](const HoleDisc& hole) {
          return distance(hole.at, at) < hole.radius + size / 2 + settings_.clearance - kRounding;
        });
        if (is_taken) {
          ++kept_clear;
          continue;
        }
        add_piece(pad, true, CopperShape::disc(at, size / 2));
        add_path(pad, Json::array({on_side(at), on_escape(at)}));
        vias.push_back(point_pair(at));
      }
    }
    // Written even when all places were taken; vias is then empty.
    entries_.push_back(entry(pad, {{"action", "thermal-via-grid"},
                                   {"layer", layers_.escape},
                                   {"vias", vias},
                                   {"viaPitchMm", pitch},
                                   {"keptClearOfHoles", kept_clear}}));
  }

  const BoardModel& board_;
  const PackageLayout& package_;
  const Layers& layers_;
  const Settings& settings_;
  BoardArea area_;
  CopperIndex copper_;
  HoleIndex holes_;
  NameId side_layer_;
  // meets_hole() reads this while the plan grows, so later leads see the vias of earlier ones.
  std::vector<PlannedPiece> pieces_;
  Json entries_ = Json::array();
  std::map<std::string, Json> net_paths_;
};

// Speaks up only when the caller asked for dogbones by name, because auto changes to via-in-pad
// when they do not fit.
Json warnings(const PackageLayout& package, const Settings& settings) {
  Json texts = Json::array();
  if (package.is_bga && !settings.via_in_pad && !settings.dogbone_fits) {
    texts.push_back(fill(
        "a {} mm dogbone via leaves {} mm to the balls at {} mm pitch, under the {} mm clearance: use via-in-pad or a "
        "smaller via",
        {plain_number_text(settings.via.size), plain_number_text(settings.dogbone_room),
         plain_number_text(package.pitch), plain_number_text(settings.clearance)}));
  }
  return texts;
}

Json no_such_layer(const Layers& layers) {
  Json answer = engine_fail("no_such_layer", fill("{} is not a copper layer of this board", {layers.escape}));
  answer.set("copperLayers", layers.copper);
  return answer;
}

}  // namespace

// Settles part, layers, package and settings in that order, and plans once the checks on them have
// passed. The board itself is not changed: the answer carries the calls for the caller to send,
// with the revision they were planned against.
Json engine_plan_fanout(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const std::string wanted(trim(text_arg(input.args(), "ref")));
  if (wanted.empty()) return engine_fail("bad_args", "ref is required: the BGA or QFN/QFP (\"U3\")");
  const PartMap parts = build_part_map(board, input);
  const auto found = find_part(parts, wanted);
  if (found == parts.end()) return engine_fail("no_such_part", fill("{} is not a part on this board", {wanted}));
  const auto& [ref, part] = *found;

  const Layers layers = choose_layers(board, input, part);
  if (std::ranges::find(layers.copper, layers.escape) == layers.copper.end()) {
    return no_such_layer(layers);
  }
  const PackageLayout package = read_package_layout(part, ref, exact_number(input.args(), "pitchMm", 0));
  const Clearances clearances(input, board, 0.1);
  const Settings settings = read_settings(input, package, clearances);
  // Compares the final values, after the rules and rings have been applied. With the two equal, no
  // copper would be left round the hole.
  if (settings.via.drill >= settings.via.size) {
    return engine_fail("bad_args", "viaDrillMm must be smaller than viaMm");
  }

  FanoutPlanner planner(board, package, layers, settings, clearances);
  planner.plan();
  const FanoutReview review = planner.review();
  const Json calls = planner.calls();
  // Success means that a plan was made: conflicts and skipped pads are reported inside it, not as
  // a failure. minViaToPadMm is null when there was no via and pad of different nets to measure.
  return Json::object({{"success", true},
                       {"ref", ref},
                       {"package", package.is_bga ? "bga" : "perimeter"},
                       {"padCount", package.surface_pads},
                       {"pitchMm", package.pitch},
                       {"side", layers.side},
                       {"escapeLayer", layers.escape},
                       {"copperLayers", layers.copper},
                       {"style", !package.is_bga       ? "stubs"
                                 : settings.via_in_pad ? "via-in-pad"
                                                       : "dogbone"},
                       {"requestedStyle", settings.requested_style},
                       {"dogboneRoomMm", settings.dogbone_room},
                       {"dogboneFits", settings.dogbone_fits},
                       {"via", Json::object({{"size", settings.via.size}, {"drill", settings.via.drill}})},
                       {"widthMm", settings.width},
                       {"clearanceMm", settings.clearance},
                       {"pads", planner.pads()},
                       {"calls", calls},
                       {"callCount", calls.size()},
                       {"viaCount", planner.via_count()},
                       {"minViaToPadMm", review.least_via_to_pad ? Json(round_mm(*review.least_via_to_pad)) : Json()},
                       {"conflicts", review.conflicts},
                       {"crossesPours", review.crossed_pours},
                       {"warnings", warnings(package, settings)},
                       {"revision", board.revision()},
                       {"_hint", kHint}});
}

}  // namespace eda
