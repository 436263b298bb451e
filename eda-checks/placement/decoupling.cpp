// place_decoupling: where the decoupling capacitors of an IC should go.

#include <algorithm>
#include <map>
#include <set>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/engine.h"
#include "eda-checks/placement/decoupling_caps.h"
#include "eda-checks/placement/placement_check.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "Read the plan, then send moveArgs to move_parts. The caps' tracks follow them, whatever lies there: take those in "
    "its conflicts away (remove_items), route the stubs again (plan_route, route_net) and repour. leftOut lists caps "
    "the default left for another IC or a signal net; name them in caps to place them here.";

constexpr const char* kNothingToMove =
    "No capacitor moves: skipped tells why each stays where it is, leftOut which ones the default left for another IC "
    "or a signal net. Name them in caps to place them here.";

// steps_aside turns these into 0, 1, -1 and so on to 6, -6: the place in line with the pin and six
// to either hand.
constexpr int kTrials = 13;          // places beside each other, on one side of the IC
// Poses are rounded before they are tested, so comparisons of gaps and distances give way by this
// much.
constexpr double kRounding = 0.001;  // of planned positions
constexpr double kBeside = 5;        // mm from a pin; a capacitor so near was meant for it
// Taken off the fan-out clearance, so that a pad standing at just that clearance isn't refused for
// a floating-point error.
constexpr double kCopperTolerance = 1e-6;

/// Copper that the IC's fan-out will need.
struct KeepOut {
  // A pad on this net may lie on the piece; is_in_fanout tests pads of other nets only.
  NameId net;
  CopperShape shape;
  // Kept beside the shape so that is_in_fanout can rule out distant pieces before it measures the
  // exact gap.
  Box bounds;
};

struct FanoutCopper {
  std::vector<KeepOut> pieces;
  // In mm, with the tolerance already taken off. It stays 0 without a plan, when there are no
  // pieces to measure against either.
  double clearance = 0;
};

/// As plan_fanout would draw it; nothing when that has no plan for the part.
FanoutCopper plan_fanout_copper(const BoardModel& board, const CheckInput& input, const std::string& ic) {
  const Json args = Json::object({{"ref", ic}});
  // Runs the other check on the same input with only the arguments replaced, so its answer is for
  // the board being planned here.
  const Json plan = run_check("plan_fanout", input.with_args(args));
  FanoutCopper copper;
  if (!plan["success"].is_true()) return copper;
  copper.clearance = plan["clearanceMm"].as_double() - kCopperTolerance;
  const double half_width = plan["widthMm"].as_double() / 2, via_radius = plan["via"]["size"].as_double() / 2;
  for (const Json& entry : plan["pads"].items()) {
    // An entry with a via has its track end in the via; one without ends at stubEnd. An entry
    // whose end is no point, or whose pad isn't found, adds nothing.
    const Json& end = entry[entry.contains("via") ? "via" : "stubEnd"];
    const Pad* pad = end.is_array() ? find_named_pad(board, entry["pad"].as_text()) : nullptr;
    if (!pad) continue;
    const auto add = [&](const CopperShape& shape) { copper.pieces.push_back({pad->net, shape, shape_bbox(shape)}); };
    add(CopperShape::stadium(pad->at, json_xy(end), half_width));
    if (entry.contains("via")) add(CopperShape::disc(json_xy(end), via_radius));
  }
  return copper;
}

/// Tracks, vias and drawn copper of the board itself, without the tracks that follow one of these parts.
std::vector<CopperPiece> copper_to_keep_off(const BoardModel& board, const PartMap& parts,
                                            const std::vector<std::string>& moving) {
  std::vector<CopperPiece> copper = board_copper(board);
  // Pieces of parts go, as collect_obstacles covers the parts by their boxes. Of the board's own
  // copper, a piece goes only if it is on the net of a moving part's pad and itself touches that
  // pad; the next segment of the same track, which doesn't reach the pad, stays in the way.
  std::erase_if(copper, [&](const CopperPiece& piece) {
    return piece.part > 0 || std::ranges::any_of(moving, [&](const std::string& ref) {
             const auto part = find_part(parts, ref);
             return part != parts.end() && std::ranges::any_of(part->second.pads, [&](const Pad* pad) {
                      return pad->net == piece.net && shape_gap(pad_copper_shape(*pad), piece.shape) < kRounding;
                    });
           });
  });
  return copper;
}

struct Move {
  // Points into the part map, which has to outlive the move. The part keeps its old pose, from
  // which move_with_part and moved_pad work out the new positions.
  const PlacedPart* part;
  Pose pose;
};

// Each placed capacitor adds one entry to placements, for the answer, and one to moves, for
// move_args and validate; both are in the order of planning.
struct Plan {
  Json placements = Json::array(), skipped = Json::array();
  std::vector<Move> moves;
  std::set<const PlacedPart*> stay;  // capacitors that get no other place
};

// Finds places one capacitor after another, in the order of the selection. The board, the part
// map, the selection and the fan-out are held by reference and must outlive the planner. The
// obstacles and the pin tables belong to one pass and are rebuilt at the start of the next.
class DecouplingPlanner {
 public:
  DecouplingPlanner(const CheckInput& input, const BoardModel& board, const PartMap& parts, PartMap::const_iterator ic,
                    const Box& ic_box, double gap, const DecouplingCaps& selection, const FanoutCopper& fanout)
      : board_(board),
        area_(board),
        parts_(parts),
        ic_ref_(ic->first),
        ic_(ic->second),
        frame_(ic_box.grown(gap)),
        ic_box_(ic_box),
        gap_(gap),
        selection_(selection),
        fanout_(fanout),
        copper_(board, copper_to_keep_off(board, parts, selection.caps), Clearances(input, board, 0)),
        places_(board, read_bodies(input).value_or(std::vector<PartBody>())),
        pads_from_elsewhere_(pads_from_elsewhere(board, ic->second.bottom)) {}

  /// A capacitor without a place stays where it is and is in the way of the
  /// others, so everything is planned again around it.
  Plan plan() {
    // Say C1 takes a spot that overlaps C2's present place and C2 then finds none. The next pass
    // starts with C2 among the obstacles, so C1 has to look elsewhere. The set only grows and
    // can't exceed the selected capacitors, so the loop ends.
    std::set<const PlacedPart*> stay;
    while (true) {
      Plan plan = plan_around(stay);
      const std::size_t before = stay.size();
      // A pass that adds no one has planned around everything that stays, so its plan holds
      // together and is the one returned.
      stay.merge(plan.stay);
      if (stay.size() == before) return plan;
    }
  }

 private:
  Plan plan_around(const std::set<const PlacedPart*>& stay) {
    // Obstacles come first, then the pins: both have to be fresh before the first capacitor is
    // placed, as place reads and extends them.
    collect_obstacles(stay);
    give_pins_to_their_neighbours();
    Plan plan;
    for (const std::string& cap : selection_.caps) {
      const auto found = find_part(parts_, cap);
      if (found == parts_.end()) {
        // Such a name has no part to plan around, so it isn't added to stay and causes no further
        // pass.
        skip(plan, cap, "no_such_part");
      } else if (!place(found->first, found->second, plan)) {
        plan.stay.insert(&found->second);
      }
    }
    return plan;
  }

  void collect_obstacles(const std::set<const PlacedPart*>& stay) {
    // Capacitors still to be placed are no obstacles, since they leave their present spots. Those
    // in stay are left out of this set and so count like every other part.
    std::set<const PlacedPart*> pending;
    for (const std::string& cap : selection_.caps) {
      const auto found = find_part(parts_, cap);
      if (found != parts_.end() && !stay.contains(&found->second)) pending.insert(&found->second);
    }
    obstacles_.clear();
    bodies_.clear();
    for (const auto& [ref, part] : parts_) {
      // Parts on the other side of the board don't count here; what reaches through from there
      // comes in with pads_from_elsewhere_ below.
      if (part.bottom != ic_.bottom || pending.contains(&part)) continue;
      if (const auto box = part_box(part)) obstacles_.push_back(*box);
      // The IC's own bodies aren't taken: its box is already an obstacle and keeps the full gap.
      if (&part != &ic_) std::ranges::copy(places_.boxes(part.ref), std::back_inserter(bodies_));
    }
    obstacles_.insert(obstacles_.end(), pads_from_elsewhere_.begin(), pads_from_elsewhere_.end());
  }

  static void skip(Plan& plan, const std::string& cap, const char* why,
                   std::initializer_list<Json::Member> details = {}) {
    Json record = Json::object({{"cap", cap}, {"why", why}});
    for (const auto& [key, value] : details) record.set(key, value);
    plan.skipped.push_back(std::move(record));
  }

  /// 0, 1, -1, 2, -2 ...
  static int steps_aside(int trial) { return trial % 2 == 1 ? (trial + 1) / 2 : -trial / 2; }

  /// Plans the capacitor's move, or tells why it is skipped and answers false.
  bool place(const std::string& ref, const PlacedPart& cap, Plan& plan) {
    if (cap.bottom != ic_.bottom) {
      const std::string detail =
          fill("{} is on the other side from {}: move it over first (move_parts with side)", {ref, ic_ref_});
      skip(plan, ref, "other_side", {{"detail", detail}});
      return false;
    }
    const Pad* power = power_pad(cap);
    if (!power) {
      skip(plan, ref, "no_shared_power_net");
      return false;
    }
    // A capacitor that already stands beside a pin goes for that pin; the others get the next one
    // in order, which next_pin marks as used.
    const auto own = pin_beside_.find(&cap);
    const Pad& pin = own == pin_beside_.end() ? next_pin(power->net) : *own->second;
    const Escape out = escape_side(ic_box_, pin.at);
    const Pose aligned = aligned_spot(cap, *power, pin, out);
    const Box box = *part_box_at(cap, aligned);
    // The slide runs along the IC's side, so the capacitor's extent in that direction counts. A
    // box 1 mm wide above the IC, with a gap of 0.3, is tried at 0, 1.3, -1.3, 2.6 and so on, so
    // that equal neighbours keep the gap between them.
    const double step = (out.dx == 0 ? box.width() : box.height()) + gap_;
    const double now = distance_now(cap, *power, pin);
    for (int trial = 0; trial < kTrials; ++trial) {
      const double slide = steps_aside(trial) * step;
      // Rounded before the tests, so that what is checked is exactly the pose that is reported and
      // sent to move_parts.
      const Pose pose{round_mm(aligned.x + (out.dx == 0 ? slide : 0)), round_mm(aligned.y + (out.dx == 0 ? 0 : slide)),
                      aligned.rotation};
      const double pad_to_pin = distance(move_with_part(cap, power->at, pose), pin.at);
      // The first trial has the power pad in line with the pin, and each slide only adds to that
      // distance, so giving up here loses nothing. With the pad 2 mm away now, a spot at 1.9 is
      // taken and one at 2 is not. Where distance_now answers kFarAway, any spot is an
      // improvement.
      if (pad_to_pin > now - kRounding) {  // later trials are farther still
        skip(plan, ref, "stands_nearer_now", {{"padToPinMm", round_mm(now)}});
        return false;
      }
      if (!is_free(cap, pose)) continue;
      // Claims the spot, so that the capacitors planned after this one keep the gap to it.
      obstacles_.push_back(*part_box_at(cap, pose));
      plan.moves.push_back({&cap, pose});
      plan.placements.push_back(Json::object(
          {{"cap", ref},
           {"net", board_.net(*power)},
           {"pin", pad_label(board_, pin)},
           {"side", out.side},
           {"x", pose.x},
           {"y", pose.y},
           {"rotation", pose.rotation},
           {"powerPad", pad_label(board_, *power)},
           {"padToPinMm", round_mm(pad_to_pin)},
           {"slidMm", round_mm(slide)},
           {"from", Json::object({{"x", cap.pose.x}, {"y", cap.pose.y}, {"rotation", cap.pose.rotation}})}}));
      return true;
    }
    // Reached when all trials were nearer than the present place but none was free.
    skip(plan, ref, "no_free_spot", {{"pin", pad_label(board_, pin)}, {"side", out.side}});
    return false;
  }

  // The first pad on a net of the selection, or null. The IC itself also gets null, so naming it
  // among the capacitors skips it instead of moving it.
  const Pad* power_pad(const PlacedPart& cap) const {
    const std::vector<NameId>& nets = selection_.nets;
    const auto pad = std::ranges::find_if(
        cap.pads, [&](const Pad* candidate) { return std::ranges::find(nets, candidate->net) != nets.end(); });
    return pad == cap.pads.end() || &cap == &ic_ ? nullptr : *pad;
  }

  /// How far the capacitor is from the pin; far away where it can't stay.
  double distance_now(const PlacedPart& cap, const Pad& power, const Pad& pin) const {
    // The box is taken unchecked: callers have found a power pad first, so the part has at least
    // one pad.
    const Box box = *part_box(cap);
    return rects_overlap(box, ic_box_) || !area_.has_room_for(box) ? kFarAway : distance(power.at, pin.at);
  }

  /// Each pin keeps the nearest of the capacitors that stand beside it: another pin would get it at this one's cost.
  void give_pins_to_their_neighbours() {
    struct Pair {
      double apart;
      const PlacedPart* cap;
      const Pad* pin;
    };
    // Pairs every selected capacitor on the IC's side with every pin on its supply net, and keeps
    // the pairs that count as beside each other. A capacitor that can't stay is at kFarAway and so
    // gets no pair.
    std::vector<Pair> pairs;
    for (const std::string& ref : selection_.caps) {
      const auto found = find_part(parts_, ref);
      if (found == parts_.end() || found->second.bottom != ic_.bottom) continue;
      const PlacedPart& cap = found->second;
      const Pad* power = power_pad(cap);
      for (const Pad* pin : ic_.pads) {
        if (!power || pin->net != power->net) continue;
        const Pose spot = aligned_spot(cap, *power, *pin, escape_side(ic_box_, pin->at));
        const double apart = distance_now(cap, *power, *pin);
        // A large capacitor may have its pad more than 5 mm off even when it touches the frame. If
        // its aligned spot is 7 mm from the pin, then anything up to 7 mm counts as beside it.
        if (apart <= max_number(kBeside, distance(move_with_part(cap, power->at, spot), pin->at)))
          pairs.push_back({apart, &cap, pin});
      }
    }
    // Nearest pairs first; equal ones keep the order of the selection, so the outcome is the same
    // each time.
    std::ranges::stable_sort(pairs, {}, &Pair::apart);
    used_pins_.clear();
    pin_beside_.clear();
    for (const auto& [apart, cap, pin] : pairs) {
      // With C1 at 1 mm from pin 1 and 1.5 from pin 2, and C2 at 2 from pin 1 and 3 from pin 2, C1
      // takes pin 1. Its second pair and C2's first are passed over, and C2 gets pin 2.
      if (pin_beside_.contains(cap) || used_pins_.contains(pin->name())) continue;
      used_pins_.insert(pin->name());
      pin_beside_[cap] = pin;
    }
  }

  /// Spreads the capacitors of a net over the IC's pins on it. The net has one.
  const Pad& next_pin(NameId net) {
    const auto order = [&](const Pad& pin) {
      // Unused pins sort before used ones, as false is less than true, and by name within each
      // group. Once all are used, the first by name is given out again.
      return std::pair(used_pins_.contains(pin.name()), designator_key(pin.name()));
    };
    const Pad* best = nullptr;
    for (const Pad* pin : ic_.pads) {
      if (pin->net == net && (!best || order(*pin) < order(*best))) best = pin;
    }
    used_pins_.insert(best->name());
    return *best;
  }

  /// Turned so that the power pad is nearest to the IC; the later turn of equal ones.
  static double facing_rotation(const PlacedPart& cap, const Pad& power, const Escape& out) {
    double best = 0, least = kFarAway;
    for (const double rotation : {0.0, 90.0, 180.0, 270.0}) {
      const Point offset = pad_offset_at(cap, power, rotation);
      // How far the pad lies from the part's origin, measured away from the IC. On the right side,
      // an offset of -0.5 in x beats one of 0.5, because it points back at the IC.
      const double outward = offset.x * out.dx + offset.y * out.dy;
      if (outward > least) continue;
      least = outward;
      best = rotation;
    }
    return best;
  }

  /// Where the capacitor touches the frame around the IC with its power pad in line with the pin.
  Pose aligned_spot(const PlacedPart& cap, const Pad& power, const Pad& pin, const Escape& out) const {
    const double rotation = facing_rotation(cap, power, out);
    // At the origin the box shows how far the part reaches from its pose. With the frame's right
    // edge at 10 and a box from -1 to 1, x becomes 11, and the box starts just on the frame.
    const Box box = *part_box_at(cap, {0, 0, rotation});
    const Point offset = pad_offset_at(cap, power, rotation);
    // The coordinate across the side comes from the frame, the one along it from the pin less the
    // pad's offset, which puts the power pad in line with the pin.
    if (out.dx < 0) return {frame_.x0 - box.x1, pin.at.y - offset.y, rotation};
    if (out.dx > 0) return {frame_.x1 - box.x0, pin.at.y - offset.y, rotation};
    return {pin.at.x - offset.x, out.dy > 0 ? frame_.y1 - box.y0 : frame_.y0 - box.y1, rotation};
  }

  bool is_free(const PlacedPart& cap, const Pose& pose) const {
    const Box box = *part_box_at(cap, pose);
    const Box inner = box.grown(-kRounding);  // without a gap, parts may touch
    // Both tests give way by kRounding: at a gap of 0.3, a distance of 0.2995 still passes. The
    // overlap test is what keeps parts from lying on each other when the gap is 0.
    if (std::ranges::any_of(obstacles_, [&](const Box& obstacle) {
          return rect_gap(obstacle, box) < gap_ - kRounding || rects_overlap(obstacle, inner);
        })) {
      return false;
    }
    const auto reaches_into = [&](const Box& body) { return rects_overlap(body, inner); };
    if (!area_.has_room_for(box) || std::ranges::any_of(bodies_, reaches_into)) return false;
    // The boxes said nothing of copper, so each pad is tried at its new place, against what is on
    // the board and what the IC's fan-out will need.
    return std::ranges::none_of(cap.pads, [&](const Pad* pad) {
      const Pad moved = moved_pad(cap, *pad, pose);
      return is_in_fanout(moved) || is_on_copper(moved);
    });
  }

  bool is_on_copper(const Pad& pad) const {
    const CopperShape shape = pad_copper_shape(pad);
    return std::ranges::any_of(
        copper_.near(pad.layer, shape_bbox(shape).grown(copper_.clearances().widest())), [&](const CopperPiece* piece) {
          const double apart = copper_.apart({CopperKind::pad, pad.net, 0}, *piece);
          // Copper of the same net may touch. For other nets at least kRounding is asked for, so
          // that a clearance of 0 still keeps them from touching.
          return piece->net != pad.net && shape_gap(shape, piece->shape) < max_number(apart, kRounding) - kGapTolerance;
        });
  }

  bool is_in_fanout(const Pad& pad) const {
    const CopperShape shape = pad_copper_shape(pad);
    const Box bounds = shape_bbox(shape);
    return std::ranges::any_of(fanout_.pieces, [&](const KeepOut& piece) {
      // The boxes are compared first, as the exact gap between shapes need only be measured where
      // they are close.
      return piece.net != pad.net && rect_gap(piece.bounds, bounds) < fanout_.clearance &&
             shape_gap(shape, piece.shape) < fanout_.clearance;
    });
  }

  const BoardModel& board_;
  BoardArea area_;
  const PartMap& parts_;
  // This and ic_ refer to the entry in the part map, not to copies; collect_obstacles and
  // power_pad compare addresses with ic_ to recognise the IC.
  const std::string& ic_ref_;
  const PlacedPart& ic_;
  Box frame_, ic_box_;  // the frame is `gap_` outside the IC
  double gap_;
  const DecouplingCaps& selection_;
  const FanoutCopper& fanout_;
  CopperIndex copper_;
  PartPlaces places_;
  std::vector<Box> pads_from_elsewhere_;
  std::vector<Box> obstacles_;  // keep the gap
  std::vector<Box> bodies_;     // may touch: how close to them one can solder isn't drawn
  // Held by name, so pads of the IC that share a name count as one pin.
  std::set<std::string> used_pins_;
  std::map<const PlacedPart*, const Pad*> pin_beside_;  // the pins that capacitors are at already
};

/// Null for a part that stays.
const Move* find_move(const std::vector<Move>& moves, NameId ref) {
  // The pointer goes into the vector and is good only while that isn't changed.
  const auto move = std::ranges::find_if(moves, [&](const Move& m) { return m.part->ref == ref; });
  return move == moves.end() ? nullptr : &*move;
}

BoardModel moved_board(const BoardModel& board, const std::vector<Move>& moves) {
  // Works on a copy, so the caller's board stays as it is. Pads, components and drawn bodies each
  // hold their own positions and must all be moved, or the placement check would see a part in two
  // places.
  BoardModel moved = board;
  for (Pad& pad : moved.pads) {
    if (const Move* move = find_move(moves, pad.ref)) pad = moved_pad(*move->part, pad, move->pose);
  }
  for (Component& component : moved.components) {
    const Move* move = find_move(moves, component.ref);
    if (!move) continue;
    component.at = {move->pose.x, move->pose.y};
    component.rotation = move->pose.rotation;
  }
  for (DrawnBody& body : moved.drawn_bodies)
    if (const Move* move = find_move(moves, body.ref))
      for (Point& corner : body.ring) corner = move_with_part(*move->part, corner, move->pose);
  return moved;
}

void move_bodies(const BoardModel& board, const std::vector<Move>& moves, std::vector<PartBody>& bodies) {
  for (PartBody& body : bodies) {
    const Move* move = find_move(moves, board.refs.find(body.ref));
    if (!move) continue;
    // A body without corners is turned by way of its box: the four corners are moved and the box
    // drawn round them again. Its corners stay empty, so it remains a plain box.
    Ring corners = body.corners.empty() ? box_ring(body.box) : body.corners;
    for (Point& corner : corners) corner = move_with_part(*move->part, corner, move->pose);
    body.box = ring_bounds(corners);
    if (!body.corners.empty()) body.corners = corners;
  }
}

/// The placement check on the board as it would be, cut down to the moved parts.
Json validate(const BoardModel& board, std::optional<std::vector<PartBody>> bodies, const std::vector<Move>& moves) {
  // Without moves there is nothing to check, and ok is false although planning itself succeeded.
  if (moves.empty()) return Json::object({{"ok", false}, {"reason", "nothing to place"}});
  // The bodies were passed by value, so moving them here doesn't touch those of the caller.
  if (bodies) move_bodies(board, moves, *bodies);
  const Json check = placement_check(moved_board(board, moves), bodies, PlacementLimits());
  if (!check["success"].is_true()) return Json::object({{"ok", false}, {"check", check}});

  std::vector<std::string> refs;
  for (const Move& move : moves) refs.push_back(board.refs.text(move.part->ref));
  Json validation = Json::object({{"ok", true}, {"by", "placement_check on the board with the caps moved"}});
  // Entries that touch none of the moved parts are dropped, so faults the board has elsewhere
  // don't count against the plan.
  for (const char* key : {"courtyardOverlaps", "offOrOverEdge", "onMountingHoles", "nearEdge", "collisions"})
    validation.set(key, entries_touching_refs(check[key].items(), refs));
  // Capacitors belong close to their IC: an overlap alone is no fault.
  for (const char* fault : {"collisions", "offOrOverEdge", "onMountingHoles"})
    if (!validation[fault].empty()) validation.set("ok", false);
  return validation;
}

double read_gap(const Json& args) {
  // gapMm goes before gap, and 0.3 is used when neither is given. A negative gap becomes 0.
  return max_number(number_arg(args, args.contains("gapMm") ? "gapMm" : "gap", 0.3), 0);
}

Json net_names(const BoardModel& board, const std::vector<NameId>& nets) {
  Json names = Json::array();
  for (const NameId net : nets) names.push_back(board.nets.text(net));
  return names;
}

Json no_caps(const std::string& ic, const Json& power_nets, const Json& left_out) {
  // An error, yet it carries the supplies and the capacitors left out, so that the caller can pick
  // names for caps.
  Json answer = engine_fail("no_caps", fill("no capacitor across ground and a supply of {}: pass caps:[...]", {ic}));
  answer.set("icPowerNets", power_nets);
  answer.set("leftOut", left_out);
  return answer;
}

Json move_args(const BoardModel& board, const std::vector<Move>& moves) {
  Json parts = Json::array();
  for (const Move& move : moves) {
    parts.push_back(Json::object({{"ref", board.refs.text(move.part->ref)},
                                  {"x", move.pose.x},
                                  {"y", move.pose.y},
                                  {"rotation", move.pose.rotation}}));
  }
  // Sends along the revision of the board that the poses were planned on.
  return Json::object({{"parts", parts}, {"expectedRevision", board.revision()}});
}

}  // namespace

Json engine_place_decoupling(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  const std::string wanted(trim(text_arg(args, args.contains("ic") ? "ic" : "ref")));
  if (wanted.empty()) return engine_fail("bad_args", "ic is required: the IC's reference (\"U1\")");
  const PartMap parts = build_part_map(board, input);
  const auto ic = find_part(parts, wanted);
  if (ic == parts.end()) return engine_fail("no_such_part", fill("{} is not a part on this board", {wanted}));
  const std::optional<Box> ic_box = part_box(ic->second);
  if (!ic_box) return engine_fail("no_pads", fill("{} has no pads in the board model", {ic->first}));

  const DecouplingCaps selection = select_decoupling_caps(board, parts, ic, arg_texts(args, "caps"));
  const Json power_nets = net_names(board, selection.supply_nets);
  if (selection.caps.empty()) return no_caps(ic->first, power_nets, selection.left_out);

  FanoutCopper fanout;
  // Only an explicit false turns this off. The fan-out then has no pieces, and is_in_fanout
  // refuses nothing.
  if (!args["leaveFanout"].is_false()) fanout = plan_fanout_copper(board, input, ic->first);
  const double gap = read_gap(args);
  // The planner is gone after this line, but the plan's moves point into `parts`, which lives
  // until the answer is built.
  const Plan plan = DecouplingPlanner(input, board, parts, ic, *ic_box, gap, selection, fanout).plan();
  const std::optional<std::vector<PartBody>> bodies = read_bodies(input);
  // Succeeds even if no capacitor moves; the reasons are then in skipped, and the hint changes to
  // match.
  return Json::object({{"success", true},
                       {"ic", ic->first},
                       {"icPowerNets", power_nets},
                       {"gapMm", gap},
                       {"placements", plan.placements},
                       {"skipped", plan.skipped},
                       {"leftOut", selection.left_out},
                       {"moveArgs", move_args(board, plan.moves)},
                       {"validation", validate(board, bodies, plan.moves)},
                       {"revision", board.revision()},
                       {"measuredOn", bodies ? "part boxes: pads and 3D bodies"
                                             : "part boxes: pads only (pass bodies to keep clear of 3D bodies too)"},
                       {"_hint", plan.moves.empty() ? kNothingToMove : kHint}});
}

}  // namespace eda
