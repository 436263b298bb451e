// thermal_vias: a grid of vias inside a pad, which carry its heat to the other layers.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/via_plan.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan only: run place_vias with apply.args. Vias inside the pad carry its heat to the other layers' copper: pour "
    "the net on the far side (apply_pours) so they have somewhere to go. Open vias in a pad wick solder: ask the fab "
    "to tent or plug them, or use 0.3 mm or smaller drills. run_drc afterwards.";

constexpr double kRimGap = 0.2;  // mm between a new via and one that is there
constexpr double kMostVias = 10'000;

// `pitch` runs from centre to centre, `inset` from the pad's edge to the via's rim, and
// `hole_wall` is the least distance between the edges of two holes.
struct Grid {
  PlannedVia via;
  double pitch, inset, hole_wall;  // mm
};

// The pointers lead into `board.pads`, so the board must outlive them.
std::vector<const Pad*> pads_of_part(const BoardModel& board, const std::string& ref) {
  const NameSet part(board.refs, {ref});
  std::vector<const Pad*> pads;
  for (const Pad& pad : board.pads) {
    if (part.contains(pad.ref)) pads.push_back(&pad);
  }
  return pads;
}

/// The pad of this name, or the largest one without a name. Null when there is none.
const Pad* choose_pad(const std::vector<const Pad*>& pads, const std::optional<std::string>& name) {
  // A given name that matches no pad yields null, not the largest pad.
  if (name) {
    const auto named = std::ranges::find_if(pads, [&](const Pad* pad) {
      const bool is_its_name = (*pad->json)["name"].is_text() && ascii_iequals(pad->name(), *name);
      return is_its_name || ascii_iequals((*pad->json)["key"].as_text(), *name);  // "9", or "U3.9" as lists have it
    });
    return named == pads.end() ? nullptr : *named;
  }
  // `pads` must not be empty here; `engine_thermal_vias` answers `part_not_found` before it gets
  // this far.
  const Pad* largest = pads.front();
  for (const Pad* pad : pads) {
    // Of pads with equal area the last one wins.
    if (pad->size_x * pad->size_y >= largest->size_x * largest->size_y) largest = pad;
  }
  return largest;
}

Json no_such_pad(const std::vector<const Pad*>& pads) {
  Json names = Json::array();
  for (const Pad* pad : pads) names.push_back((*pad->json)["name"]);
  return Json::object(
      {{"success", false}, {"errorCode", "no_such_pad"}, {"error", "that pad is not on the part"}, {"pads", names}});
}

/// That it can be drilled.
void require_grid(const Grid& grid, const Pad& pad) {
  // A drill of 0.3 with a hole wall of 0.25 needs a pitch of 0.55. The negated comparison also
  // refuses a pitch that is not a number.
  const double least = grid.via.drill + grid.hole_wall;
  if (!(grid.pitch >= least - kGapTolerance)) {
    refuse("bad_args", fill("pitchMm must be at least {}: the holes need {} mm between them",
                            {plain_number_text(round_mm(least)), plain_number_text(grid.hole_wall)}));
  }
  // An upper bound for the count, taken before `grid_points` converts to int and loops. A pad of
  // 50 by 50 mm at a pitch of 0.5 gives 101 * 101 = 10201, which is too many.
  const double vias = (std::abs(pad.size_x) / grid.pitch + 1) * (std::abs(pad.size_y) / grid.pitch + 1);
  if (!(vias <= kMostVias))
    refuse("bad_args",
           fill("pitchMm is too small: the pad would take more than {} vias", {plain_number_text(kMostVias)}));
}

/// Whether a hole at p lies in the pad's copper. Rectangles needn't ask: the grid
/// is made for them.
bool pad_holds_hole(const CopperShape& copper, const Pad& pad, Point p, double radius) {
  // The distance is negative inside the shape, so the centre must lie at least one radius deep.
  // Only the drilled hole is tested here, not the via's whole copper.
  if (!copper.is_polygon) return probe_segment_distance(copper, p, p) <= -radius + kGapTolerance;
  if (pad.copper_points.empty()) return true;
  // A point in the ring can still be too near its edge, so both conditions are needed.
  return point_in_polygon(p, copper.ring) && ring_distance(p, copper.ring) >= radius - kGapTolerance;
}

/// Centred in the pad and turned with it.
std::vector<Point> grid_points(const Pad& pad, const Grid& grid) {
  // How far a via's centre may move from the pad's centre along each of the pad's own axes. A 3 mm
  // side with an inset of 0.1 and a 0.6 mm via leaves 1.5 - 0.1 - 0.3 = 1.1.
  const double half_x = pad.size_x * 0.5 - grid.inset - grid.via.size * 0.5;
  const double half_y = pad.size_y * 0.5 - grid.inset - grid.via.size * 0.5;
  // Zero still leaves room for one row in the middle; below that no via fits.
  if (!(half_x >= 0 && half_y >= 0)) return {};
  const CopperShape copper = pad_copper_shape(pad);
  // Whole steps only, rounded down: 2.2 mm at a pitch of 1 gives 2 steps, and so 3 vias at -1, 0
  // and 1.
  const int steps_x = static_cast<int>(half_x * 2 / grid.pitch), steps_y = static_cast<int>(half_y * 2 / grid.pitch);
  std::vector<Point> points;
  for (int i = 0; i <= steps_x; ++i) {
    for (int j = 0; j <= steps_y; ++j) {
      const Point offset = turned({(i - steps_x * 0.5) * grid.pitch, (j - steps_y * 0.5) * grid.pitch}, pad.rotation);
      // Rounded before the tests, so that the point tested is the point planned.
      const Point p{round_mm(pad.at.x + offset.x), round_mm(pad.at.y + offset.y)};
      if (pad_holds_hole(copper, pad, p, grid.via.drill / 2)) points.push_back(p);
    }
  }
  return points;
}

// Measured from rim to rim and for vias of any net: two 0.6 mm vias need 0.3 + 0.3 + 0.2 = 0.8 mm
// between centres.
bool clear_of_existing_vias(const BoardModel& board, Point p, double size) {
  return std::ranges::all_of(board.vias, [&](const Via& via) {
    return distance(via.at, p) >= via.size * 0.5 + size * 0.5 + kRimGap - kGapTolerance;
  });
}

std::size_t existing_vias_in(const BoardModel& board, const Pad& pad) {
  return static_cast<std::size_t>(std::ranges::count_if(board.vias, [&](const Via& via) {
    // Turning the offset back by the pad's rotation allows a plain comparison with its sides. The
    // pad counts as a full rectangle, and a via counts by its centre, whatever its net.
    const Point offset = turned({via.at.x - pad.at.x, via.at.y - pad.at.y}, -pad.rotation);
    return std::abs(offset.x) <= pad.size_x * 0.5 && std::abs(offset.y) <= pad.size_y * 0.5;
  }));
}

Json no_vias(const Json& planned, std::size_t existing_vias, std::size_t grid_points) {
  const auto answer = [&](bool success, const char* code, const char* error) {
    return Json::object({{"success", success}, {"errorCode", code}, {"error", error}, {"planned", planned}});
  };
  // The order matters: a pad that has vias already is reported as a success, even if other copper
  // took the remaining places. Only then does the number of grid points tell a crowded pad from
  // one that is too small.
  if (existing_vias > 0)
    return answer(true, "already_has_vias", "the pad's existing vias leave no room for more at this pitch");
  if (grid_points > 0) return answer(false, "no_room", "other copper or holes leave no room for a via in this pad");
  return answer(false, "pad_too_small", "no via fits inside the pad at this size and inset");
}

}  // namespace

Json engine_thermal_vias(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  if (!arg_str(args, "ref")) return engine_fail("bad_args", "ref names the part (e.g. U3)");
  const std::string ref = text_arg(args, "ref");
  const std::vector<const Pad*> pads = pads_of_part(board, ref);
  if (pads.empty()) return engine_fail("part_not_found", ref + " has no pads on this board");
  const Pad* pad = choose_pad(pads, pad_arg(args, "pad"));
  if (!pad) return no_such_pad(pads);
  if (pad->net <= 0) {
    return engine_fail("pad_has_no_net", ref + "." + pad->name() + " is on no net: thermal vias would float");
  }
  const PlannedVia via = resolve_via_size(input, board.net(*pad));
  // Without a given pitch, vias of 0.6 mm stand 1.1 mm apart, and those of 0.5 mm or less stand 1
  // mm apart.
  const Grid grid{via, exact_number(args, "pitchMm", max_number(via.size + 0.5, 1.0)), length_arg(args, "insetMm", 0.1),
                  hole_wall(input)};
  // Must come before `grid_points`, which divides by the pitch.
  require_grid(grid, *pad);

  const std::vector<Point> points = grid_points(*pad, grid);
  // What a via would short to the pad on one of the layers that it goes through.
  const CopperIndex others(board, copper_beside(board, NameSet(board.nets, {board.net(*pad)})),
                           Clearances(input, board, kRimGap));
  const HoleIndex holes(board, grid.hole_wall);
  const ViaRings rings = via_rings(input, via.size, via.drill);
  std::vector<Point> kept;
  Json kept_points = Json::array();
  for (const Point p : points) {
    // Candidates are tested against the board only, not against each other: the least pitch
    // already keeps their holes apart.
    if (!clear_of_existing_vias(board, p, via.size) || !holes.has_room(p, via.drill)) continue;
    if (!others.has_room_for_via(pad->net, p, rings)) continue;
    kept.push_back(p);
    kept_points.push_back(point_pair(p));
  }
  const std::size_t existing_vias = existing_vias_in(board, *pad);
  // `skippedNearExisting` counts every grid point that was dropped, whichever of the tests dropped
  // it.
  const Json planned = Json::object({{"part", ref},
                                     {"pad", (*pad->json)["name"]},
                                     {"net", board.net(*pad)},
                                     {"padMm", Json::array({(*pad->json)["sizeX"], (*pad->json)["sizeY"]})},
                                     {"vias", kept.size()},
                                     {"existingVias", existing_vias},
                                     {"skippedNearExisting", points.size() - kept.size()},
                                     {"pitchMm", grid.pitch},
                                     {"via", via.record()},
                                     {"points", kept_points}});
  // The plan is built before this, because the failure answers carry it too.
  if (kept.empty()) return no_vias(planned, existing_vias, points.size());
  return Json::object({{"success", true},
                       {"planned", planned},
                       {"apply", build_place_vias_plan(board.net(*pad), kept, via)},
                       {"_hint", kHint}});
}

}  // namespace eda
