// find_space: free spots for a part, nearest first; or the parts that already overlap.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/parts.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kSpotsHint =
    "spots[].x/y are where the part's origin goes: move_parts {parts:[{ref, x, y, rotation}]}, then repour (pours are "
    "not avoided: they clear round the new pads). Each spot keeps clearanceMm from other part boxes on that side, from "
    "that side's tracks and vias, and edgeMm from the outline; nearest first. find_space {check: true} lists parts "
    "that already overlap. A spot keeps clear of other drawn copper, too, and its pins go through no other part or "
    "copper.";
constexpr const char* kOverlapsHint =
    "Overlaps compare part boxes (pads, and 3D bodies when given) on the same side; placement_check adds margins, "
    "stacked parts and mounting holes. find_space {near, part} finds a free spot; move_parts moves it.";

constexpr double kStep = 0.25;     // between candidates
constexpr double kFarthest = 300;  // a spot farther away helps nobody, whatever radius is asked for
// Caps the count that is asked for, as each candidate is also compared with the spots found before
// it.
constexpr std::size_t kMostSpots = 1000;

// Compares designators without regard to case and gives the first match, or null. The pointer goes
// into `parts`, so it holds only as long as that vector is left unchanged.
const PartBox* find_box(const BoardModel& board, const std::vector<PartBox>& parts, std::string_view ref) {
  const auto found =
      std::ranges::find_if(parts, [&](const PartBox& part) { return ascii_iequals(board.refs.text(part.ref), ref); });
  return found == parts.end() ? nullptr : &*found;
}

// ---- parts that overlap already

Json check_overlaps(const BoardModel& board, const std::vector<PartBox>& parts,
                    const std::optional<std::vector<PartBody>>& bodies) {
  // Stacking can only be judged from 3D bodies. Without them each overlapping pair is reported
  // under overlaps.
  std::optional<StackedParts> stacked_parts;
  if (bodies) stacked_parts.emplace(board, *bodies);
  Json overlaps = Json::array(), stacked = Json::array(), outside = Json::array();
  for (std::size_t i = 0; i < parts.size(); ++i) {
    // Starting at i + 1 meets each pair once and never a part with itself.
    for (std::size_t k = i + 1; k < parts.size(); ++k) {
      const PartBox &a = parts[i], &b = parts[k];
      if (a.bottom != b.bottom || !rects_overlap(a.box, b.box)) continue;
      const bool is_stacked = stacked_parts && stacked_parts->is_stacked_pair(a.ref, b.ref, 0);
      (is_stacked ? stacked : overlaps).push_back(Json::array({board.refs.text(a.ref), board.refs.text(b.ref)}));
    }
  }
  // Fewer than three points enclose nothing, so without a real outline no part is called outside.
  if (board.outline.size() >= 3) {
    const auto by_ref = pads_by_ref(board);
    // Judged by the pad's centre: a pad that merely reaches over the edge with its copper does not
    // count, but a single pad with its centre outside is enough to list the part.
    const auto is_outside = [&](const Pad* pad) { return !is_within_outline(pad->at, board.outline); };
    for (const PartBox& part : parts)
      if (std::ranges::any_of(by_ref[part.ref], is_outside)) outside.push_back(board.refs.text(part.ref));
  }
  // Success means that the check ran, not that the lists are empty.
  return Json::object({{"success", true},
                       {"overlaps", overlaps},
                       {"stacked", stacked},
                       {"outsideOutline", outside},
                       {"parts", parts.size()},
                       {"bodiesUsed", bodies.has_value()},
                       {"_hint", kOverlapsHint}});
}

// ---- free spots

/// What of a part goes through the board: a pin with its ring, or a peg, which has no net.
struct Pin {
  Point at;  // from the middle of the part's box
  double size;
  NameId net;
};

// The thing to be placed, described relative to the middle of its box, so that trying a spot takes
// no more than adding the candidate's middle.
struct Guest {
  NameId ref = 0;  // 0 when only a size was given
  double width = 0, height = 0;
  Point origin;  // from the middle of its box
  bool bottom = false;
  std::vector<Pin> pins = {};

  Box box_at(Point center) const {
    return {center.x - width / 2, center.y - height / 2, center.x + width / 2, center.y + height / 2};
  }
};

// Gives the pins relative to the middle of the box that is passed in. That box must therefore
// already have its final size, or the pins would be shifted against the box that is_free tests.
std::vector<Pin> pins_of(const BoardModel& board, const PartBox& part) {
  const Point middle = part.box.center();
  std::vector<Pin> pins;
  // Both lists are read, since holes that belong to a part are kept apart from its pads.
  for (const std::vector<Pad>* pads : {&board.pads, &board.part_holes}) {
    for (const Pad& pad : *pads) {
      if (pad.ref != part.ref || !is_through_pad(pad)) continue;
      // Each pin is treated as a circle. For a pad that is not round the diagonal is its diameter,
      // which covers the corners: 1 x 2 mm gives about 2.24.
      const double size = pad.round ? max_number(pad.size_x, pad.size_y) : std::hypot(pad.size_x, pad.size_y);
      // The drill wins where the hole is wider than its pad, so the hole itself always finds room.
      pins.push_back({{pad.at.x - middle.x, pad.at.y - middle.y}, max_number(size, pad.drill), pad.net});
    }
  }
  return pins;
}

/// Nothing when the arguments name neither a part of this board nor a size.
std::optional<Guest> read_guest(const BoardModel& board, const std::vector<PartBox>& parts, const PartPlaces& places,
                                const Json& args) {
  Guest guest;
  std::optional<PartBox> part;
  // A designator that is not on the board leaves `part` empty, and the guest is then read from
  // sizeMm if that is given.
  if (const PartBox* found = arg_str(args, "part") ? find_box(board, parts, text_arg(args, "part")) : nullptr) {
    part = *found;
    part->box = joined(part->box, places.box(part->ref));  // its drawn body needs room, too
  }
  if (part) {
    guest = {part->ref, part->box.width(), part->box.height(), {}, part->bottom, pins_of(board, *part)};
    const auto component = std::ranges::find(board.components, part->ref, &Component::ref);
    if (component != board.components.end()) {
      const Point middle = part->box.center();
      // Each coordinate is taken only if the component's record has it as a number. Otherwise the
      // offset stays 0 and the answer gives the middle of the box on that axis.
      if ((*component->json)["x"].is_number()) guest.origin.x = component->at.x - middle.x;
      if ((*component->json)["y"].is_number()) guest.origin.y = component->at.y - middle.y;
    }
  } else {
    const auto size = arg_numbers(args, "sizeMm", 2);
    if (!size) return std::nullopt;
    // A lower bound keeps a zero or negative size from making an empty or inverted box.
    guest.width = max_number(size->front(), 0.01);
    guest.height = max_number(size->back(), 0.01);
  }
  // Without a side argument a part stays on the side where it is now, and a bare size goes on top.
  if (const std::string side = word_arg(args, "side", {"top", "bottom"}); !side.empty())
    guest.bottom = side == "bottom";
  // Only x is mirrored: an origin 1.2 mm to the right of the middle ends up 1.2 mm to the left.
  // Width, height and y stay as they are.
  if (part && part->bottom != guest.bottom) {  // turned over, left becomes right
    guest.origin.x = -guest.origin.x;
    for (Pin& pin : guest.pins) pin.at.x = -pin.at.x;
  }
  return guest;
}

struct Search {
  Point center;
  double clearance = 0, edge = 0, radius = 0;  // mm
  std::size_t count = 0;                       // of spots; one is given at least
  bool with_copper = true;                     // keeps clear of tracks, vias and drawn copper
};

/// What stands in a new part's way, on its own side and where its pins go through the board.
class TakenSpace {
 public:
  // The box lists are grown by the clearance here, once, so is_free can test the bare guest box
  // and bare pins against them. The guest is kept by reference and must outlive this object.
  TakenSpace(const CheckInput& input, const BoardModel& board, const std::vector<PartBox>& parts,
             const PartPlaces& places, const Guest& guest, const Search& search)
      : guest_(guest),
        beside_(boxes_beside(board, parts, places, guest, search)),
        behind_(boxes_behind(parts, guest, search.clearance)),
        copper_(board, search.with_copper ? copper_of_others(board, guest) : std::vector<CopperPiece>(),
                clearances(input, board, search)) {}

  /// `box` is the guest's, round `middle`.
  bool is_free(const Box& box, Point middle) const {
    // The guest's box is tested first, and its pins only if the box fits. A guest without pins
    // needs nothing more than a free box.
    return !beside_.overlaps(box) && std::ranges::all_of(guest_.pins, [&](const Pin& pin) {
      const Point at{middle.x + pin.at.x, middle.y + pin.at.y};
      // The segment from a point to itself has no length, so growing it by half the size gives a
      // square round the pin. The copper is then asked on all layers, since the pin passes through
      // each of them.
      return !behind_.overlaps(segment_box(at, at).grown(pin.size / 2)) &&
             copper_.has_room({CopperKind::pad, pin.net, pin.size}, kEveryLayer, at, at);
    });
  }

 private:
  static std::vector<Box> boxes_beside(const BoardModel& board, const std::vector<PartBox>& parts,
                                       const PartPlaces& places, const Guest& guest, const Search& search) {
    std::vector<Box> boxes;
    for (const PartBox& part : parts) {
      // guest.bottom is the side that was asked for, which may differ from the part's present one.
      // The guest's own place is skipped, as it will be left empty by the move.
      if (part.bottom != guest.bottom || part.ref == guest.ref) continue;
      for (const Box& box : places.boxes(part.ref)) boxes.push_back(box.grown(search.clearance));
    }
    for (const Box& pad : pads_from_elsewhere(board, guest.bottom, guest.ref))
      boxes.push_back(pad.grown(search.clearance));
    if (!search.with_copper) return boxes;
    const NameId layer = board.layers.find(guest.bottom ? "B.Cu" : "F.Cu");
    for (const CopperPiece& piece : board_copper(board)) {
      const bool is_there = piece.layer == layer || piece.layer == kEveryLayer;
      // Copper that belongs to a part is left out here. Other copper counts with its bounding box,
      // so a diagonal track from (0, 0) to (10, 10) blocks that whole square and some free spots
      // are passed over.
      if (is_there && piece.part <= 0) boxes.push_back(shape_bbox(piece.shape).grown(search.clearance));
    }
    return boxes;
  }

  /// A pin would come out among these.
  static std::vector<Box> boxes_behind(const std::vector<PartBox>& parts, const Guest& guest, double clearance) {
    std::vector<Box> boxes;
    for (const PartBox& part : parts) {
      // The guest itself is left out here as well, which matters when it changes sides and its old
      // box lies behind the new place.
      if (part.bottom != guest.bottom && part.ref != guest.ref) boxes.push_back(part.box.grown(clearance));
    }
    return boxes;
  }

  static std::vector<CopperPiece> copper_of_others(const BoardModel& board, const Guest& guest) {
    std::vector<CopperPiece> copper = board_copper(board);
    // The test for a ref above 0 matters for a guest given by size: its ref is 0, and without the
    // test copper with a part of 0 would be dropped.
    std::erase_if(copper, [&](const CopperPiece& piece) { return guest.ref > 0 && piece.part == guest.ref; });
    return copper;
  }

  static Clearances clearances(const CheckInput& input, const BoardModel& board, const Search& search) {
    Clearances clearances(input, board, 0);
    // The clearance asked for must also hold between the pins and the copper, not only between
    // boxes.
    clearances.raise_to(search.clearance);
    return clearances;
  }

  const Guest& guest_;
  BoxIndex beside_, behind_;
  CopperIndex copper_;
};

/// How far from the centre a spot can be at most.
double search_radius(const BoardModel& board, Point center, double radius) {
  radius = min_number(radius, kFarthest);
  // Without an outline there is nothing to shorten the radius by.
  if (board.outline.size() < 3) return radius;
  const Box outline = ring_bounds(board.outline);
  // Measures to the outline's farthest corner, beyond which no middle can lie on the board. For a
  // board from (0, 0) to (100, 50) and a centre of (20, 10) that is 80 and 40, so about 89.4 mm
  // plus one step.
  const double dx = max_number(std::abs(outline.x0 - center.x), std::abs(outline.x1 - center.x));
  const double dy = max_number(std::abs(outline.y0 - center.y), std::abs(outline.y1 - center.y));
  return min_number(radius, std::hypot(dx, dy) + kStep);
}

/// The points of a grid around (0, 0) whose distance from there is `steps` steps or more, but less than one step more.
/// The nearest come first, and equal ones by column and row.
std::vector<Point> grid_ring(int steps) {
  struct Node {
    // The order of these members is the sort order. The squared distance is a whole number of
    // steps, so equal distances compare as exactly equal and fall through to column and row.
    int distance2, column, row;

    auto operator<=>(const Node&) const = default;
  };
  std::vector<Node> nodes;
  // For steps = 1 the squares run from 1 to below 4, which gives the eight neighbours of the
  // centre. For 0 only the centre itself is left.
  const int nearest = steps * steps, too_far = (steps + 1) * (steps + 1);
  for (int column = -steps; column <= steps; ++column) {
    // The column never exceeds `steps`, so the root is never taken of a negative number. For steps
    // 3 and column 2 it starts at row 2, whose square sum of 8 is below 9 and is skipped.
    const int first_row = static_cast<int>(std::sqrt(nearest - column * column));
    for (int row = first_row; row * row + column * column < too_far; ++row) {
      const int distance2 = row * row + column * column;
      if (distance2 < nearest) continue;  // the first row is rounded down
      nodes.push_back({distance2, column, row});
      // Row 0 is its own mirror image and must not be listed twice.
      if (row > 0) nodes.push_back({distance2, column, -row});
    }
  }
  std::ranges::sort(nodes);
  std::vector<Point> points;
  for (const Node& node : nodes) points.push_back({kStep * node.column, kStep * node.row});
  return points;
}

// Walks the grid ring by ring outwards from the centre. Rings do not share points and each is
// sorted, so spots come out nearest first and the search can stop as soon as it has enough.
Json find_spots(const CheckInput& input, const BoardModel& board, const std::vector<PartBox>& parts,
                const PartPlaces& places, const Guest& guest, const Search& search) {
  const BoardArea area(board);
  const TakenSpace taken(input, board, parts, places, guest, search);
  const double radius = search_radius(board, search.center, search.radius);
  std::vector<Box> found;
  Json spots = Json::array();
  // A negative radius gives no ring at all, and so no spots.
  for (int ring = 0; ring * kStep <= radius; ++ring) {
    for (const Point offset : grid_ring(ring)) {
      // The last ring reaches past the radius: at 10 mm, ring 40 also holds the offset of 40 by 1
      // steps, about 10.003 mm. As points come by distance, the first one too far ends the search.
      if (distance({}, offset) > radius) return spots;
      const Point middle{search.center.x + offset.x, search.center.y + offset.y};
      const Box box = guest.box_at(middle);
      const auto is_in_the_way = [&](const Box& other) { return rects_overlap(box, other); };
      if (!taken.is_free(box, middle) || std::ranges::any_of(found, is_in_the_way)) continue;
      if (!area.has_room_for(box, search.edge)) continue;
      // Kept with the clearance added, so the spots also keep their distance from each other and
      // several can be used at once.
      found.push_back(box.grown(search.clearance));
      // The search moves the middle of the box, but a part is placed by its origin: a middle at x
      // = 30 with an origin offset of -1.5 answers 28.5.
      spots.push_back(Json::object({{"x", round_mm(middle.x + guest.origin.x)},
                                    {"y", round_mm(middle.y + guest.origin.y)},
                                    {"distanceMm", round_mm(distance({}, offset))},
                                    {"extent", box_json(box)}}));
      // Tested after a spot was added, which is why a count of 0 still gives one.
      if (found.size() >= search.count) return spots;
    }
  }
  return spots;
}

Search read_search(const Json& args, const BoardModel& board, const std::vector<PartBox>& parts) {
  Search search;
  const Json& at = object_arg(args, "at");
  check_members(at, {"x", "y"});
  search.center = {number_arg(at, "x"), number_arg(at, "y")};
  search.clearance = number_arg(args, "clearanceMm", 0.25);
  search.edge = number_arg(args, "edgeMm", 0.3);
  search.radius = number_arg(args, "radiusMm", 10);
  search.count = std::min<std::size_t>(count_arg(args, "count", 5), kMostSpots);
  // Only an explicit false turns copper off; a missing or other value leaves it on.
  search.with_copper = !args["copper"].is_false();

  const std::optional<std::string> near = arg_str(args, "near");
  if (!near && at.is_null()) refuse("bad_args", "near (a designator) or at {x, y} is required");
  // With both given, `near` wins: the centre read from `at` is replaced below by the middle of
  // that part's box.
  if (!near) return search;
  const PartBox* part = find_box(board, parts, *near);
  if (!part) refuse("no_such_part", fill("{} is not on the board", {*near}));
  search.center = part->box.center();
  return search;
}

// A failure that still carries an empty spots list, so a reader of spots finds one in either case.
// The radius named is the one asked for, not the one that search_radius may have shortened.
Json no_space(const Guest& guest, double radius) {
  Json answer = engine_fail("no_space", fill("no free {} x {} mm spot within {} mm",
                                             {plain_number_text(round_mm(guest.width)),
                                              plain_number_text(round_mm(guest.height)), plain_number_text(radius)}));
  answer.set("spots", Json::array());
  return answer;
}

}  // namespace

Json engine_find_space(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  const std::optional<std::vector<PartBody>> bodies = read_bodies(input);
  // The optional is kept beside this plain list because check_overlaps must tell missing bodies
  // from an empty list.
  const std::vector<PartBody> known_bodies = bodies.value_or(std::vector<PartBody>());
  const std::vector<PartBox> parts = part_boxes(board, known_bodies);
  // Answered before any placing argument is read, so the check needs neither a part nor a centre.
  if (args["check"].is_true()) return check_overlaps(board, parts, bodies);

  const PartPlaces places(board, known_bodies);
  const std::optional<Guest> guest = read_guest(board, parts, places, args);
  if (!guest) return engine_fail("bad_args", "part (a designator on the board) or sizeMm [w, h] is required");
  const Search search = read_search(args, board, parts);
  const Json spots = find_spots(input, board, parts, places, *guest, search);
  if (spots.empty()) return no_space(*guest, search.radius);
  return Json::object({{"success", true},
                       {"spots", spots},
                       {"part", guest->ref > 0 ? Json(board.refs.text(guest->ref)) : Json()},
                       {"sizeMm", point_pair({guest->width, guest->height})},
                       {"side", guest->bottom ? "bottom" : "top"},
                       {"_hint", kSpotsHint}});
}

}  // namespace eda
