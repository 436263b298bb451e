// find_space: free spots for a part, nearest first; or the parts that already overlap.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/parts.h"
#include "eda-checks/base/records.h"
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
constexpr std::size_t kMostSpots = 1000;

const PartBox* find_box(const BoardModel& board, const std::vector<PartBox>& parts, std::string_view ref) {
  const auto found = std::find_if(parts.begin(), parts.end(),
                                  [&](const PartBox& part) { return ascii_iequals(board.refs.text(part.ref), ref); });
  return found == parts.end() ? nullptr : &*found;
}

// ---- parts that overlap already

bool has_pad_outside(const BoardModel& board, const std::vector<int>& pads) {
  return std::any_of(pads.begin(), pads.end(), [&](int i) {
    return !point_in_polygon(board.pads[static_cast<std::size_t>(i)].at, board.outline);
  });
}

Json check_overlaps(const BoardModel& board, const std::vector<PartBox>& parts,
                    const std::optional<std::vector<PartBody>>& bodies) {
  std::optional<StackedParts> stacked_parts;
  if (bodies) stacked_parts.emplace(board, *bodies);
  Json overlaps = Json::array(), stacked = Json::array(), outside = Json::array();
  for (std::size_t i = 0; i < parts.size(); ++i) {
    for (std::size_t k = i + 1; k < parts.size(); ++k) {
      const PartBox &a = parts[i], &b = parts[k];
      if (a.bottom != b.bottom || !rects_overlap(a.box, b.box)) continue;
      const bool is_stacked = stacked_parts && stacked_parts->is_stacked_pair(a.ref, b.ref, 0);
      (is_stacked ? stacked : overlaps).push_back(Json::array({board.refs.text(a.ref), board.refs.text(b.ref)}));
    }
  }
  if (board.outline.size() >= 3) {
    const auto by_ref = pads_by_ref(board);
    for (const PartBox& part : parts) {
      if (has_pad_outside(board, by_ref[static_cast<std::size_t>(part.ref)])) {
        outside.push_back(board.refs.text(part.ref));
      }
    }
  }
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

std::vector<Pin> pins_of(const BoardModel& board, const PartBox& part) {
  const Point middle = part.box.center();
  std::vector<Pin> pins;
  for (const std::vector<Pad>* pads : {&board.pads, &board.part_holes}) {
    for (const Pad& pad : *pads) {
      if (pad.ref != part.ref || !is_through_pad(pad)) continue;
      const double size = pad.round ? max_number(pad.size_x, pad.size_y) : std::hypot(pad.size_x, pad.size_y);
      pins.push_back({{pad.at.x - middle.x, pad.at.y - middle.y}, max_number(size, pad.drill), pad.net});
    }
  }
  return pins;
}

/// Nothing when the arguments name neither a part of this board nor a size.
std::optional<Guest> read_guest(const BoardModel& board, const std::vector<PartBox>& parts, const Json& args) {
  Guest guest;
  const PartBox* part = arg_str(args, "part") ? find_box(board, parts, text_arg(args, "part")) : nullptr;
  if (part) {
    guest = {part->ref, part->box.width(), part->box.height(), {}, part->bottom, pins_of(board, *part)};
    const auto component = std::find_if(board.components.begin(), board.components.end(), [&](const Component& c) {
      return ascii_iequals(board.ref(c), text_arg(args, "part"));
    });
    if (component != board.components.end()) {
      const Point middle = part->box.center();
      if ((*component->json)["x"].is_number()) guest.origin.x = component->at.x - middle.x;
      if ((*component->json)["y"].is_number()) guest.origin.y = component->at.y - middle.y;
    }
  } else {
    const auto size = arg_numbers(args, "sizeMm", 2);
    if (!size) return std::nullopt;
    guest.width = max_number(size->front(), 0.01);
    guest.height = max_number(size->back(), 0.01);
  }
  if (const std::string side = word_arg(args, "side", {"top", "bottom"}); !side.empty())
    guest.bottom = side == "bottom";
  if (part && part->bottom != guest.bottom) {  // turned over, left becomes right
    guest.origin.x = -guest.origin.x;
    for (Pin& pin : guest.pins) pin.at.x = -pin.at.x;
  }
  return guest;
}

struct Search {
  Point center;
  double clearance, edge, radius;
  std::size_t count;
  bool with_copper;
};

/// What stands in a new part's way, on its own side and where its pins go through the board.
class TakenSpace {
 public:
  TakenSpace(const CheckInput& input, const BoardModel& board, const std::vector<PartBox>& parts,
             const PartPlaces& places, const Guest& guest, const Search& search)
      : guest_(guest),
        beside_(boxes_beside(board, parts, places, guest, search)),
        behind_(boxes_behind(parts, guest, search.clearance)),
        copper_(board, search.with_copper ? copper_of_others(board, guest) : std::vector<CopperPiece>(),
                clearances(input, board, search)) {}

  /// `box` is the guest's, round `middle`.
  bool is_free(const Box& box, Point middle) const {
    return !beside_.overlaps(box) && std::all_of(guest_.pins.begin(), guest_.pins.end(), [&](const Pin& pin) {
      const Point at{middle.x + pin.at.x, middle.y + pin.at.y};
      return !behind_.overlaps(segment_box(at, at).grown(pin.size / 2)) &&
             copper_.has_room({CopperKind::pad, pin.net, pin.size}, kEveryLayer, at, at);
    });
  }

 private:
  static std::vector<Box> boxes_beside(const BoardModel& board, const std::vector<PartBox>& parts,
                                       const PartPlaces& places, const Guest& guest, const Search& search) {
    std::vector<Box> boxes;
    for (const PartBox& part : parts) {
      if (part.bottom != guest.bottom || part.ref == guest.ref) continue;
      for (const Box& box : places.boxes(part.ref)) boxes.push_back(box.grown(search.clearance));
    }
    for (const Box& pad : pads_from_elsewhere(board, guest.bottom, guest.ref))
      boxes.push_back(pad.grown(search.clearance));
    if (!search.with_copper) return boxes;
    const NameId layer = board.layers.find(guest.bottom ? "B.Cu" : "F.Cu");
    for (const CopperPiece& piece : board_copper(board)) {
      const bool is_there = piece.layer == layer || piece.layer == kEveryLayer;
      if (is_there && piece.part <= 0) boxes.push_back(shape_bbox(piece.shape).grown(search.clearance));
    }
    return boxes;
  }

  /// A pin would come out among these.
  static std::vector<Box> boxes_behind(const std::vector<PartBox>& parts, const Guest& guest, double clearance) {
    std::vector<Box> boxes;
    for (const PartBox& part : parts) {
      if (part.bottom != guest.bottom && part.ref != guest.ref) boxes.push_back(part.box.grown(clearance));
    }
    return boxes;
  }

  static std::vector<CopperPiece> copper_of_others(const BoardModel& board, const Guest& guest) {
    std::vector<CopperPiece> copper = board_copper(board);
    std::erase_if(copper, [&](const CopperPiece& piece) { return guest.ref > 0 && piece.part == guest.ref; });
    return copper;
  }

  static Clearances clearances(const CheckInput& input, const BoardModel& board, const Search& search) {
    Clearances clearances(input, board, 0);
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
  if (board.outline.size() < 3) return radius;
  const Box outline = ring_bounds(board.outline);
  const double dx = max_number(std::abs(outline.x0 - center.x), std::abs(outline.x1 - center.x));
  const double dy = max_number(std::abs(outline.y0 - center.y), std::abs(outline.y1 - center.y));
  return min_number(radius, std::hypot(dx, dy) + kStep);
}

/// Visits the points of a grid around (0, 0), nearest first, and equal ones by
/// column and row, until `visit` says stop. It makes them ring by ring: a wide
/// search that ends early costs little.
template <typename Visit>
void visit_nearest_first(double radius, Visit visit) {
  struct Candidate {
    int distance2, column, row;

    auto operator<=>(const Candidate&) const = default;
  };
  const double steps = radius / kStep;
  std::vector<Candidate> ring;
  for (int r = 0; r <= steps; ++r) {
    ring.clear();
    for (int column = -r; column <= r; ++column) {
      // The rows from r * r up to, not including, (r + 1) * (r + 1).
      int row = static_cast<int>(std::sqrt(static_cast<double>(r * r - column * column)));
      while (row * row + column * column < r * r) ++row;
      for (; row * row + column * column < (r + 1) * (r + 1); ++row) {
        ring.push_back({row * row + column * column, column, row});
        if (row > 0) ring.push_back({row * row + column * column, column, -row});
      }
    }
    std::sort(ring.begin(), ring.end());
    for (const Candidate& candidate : ring) {
      if (std::sqrt(static_cast<double>(candidate.distance2)) > steps) return;
      if (!visit(Point{kStep * candidate.column, kStep * candidate.row})) return;
    }
  }
}

Json find_spots(const CheckInput& input, const BoardModel& board, const std::vector<PartBox>& parts,
                const PartPlaces& places, const Guest& guest, const Search& search) {
  const BoardArea area(board);
  const TakenSpace taken(input, board, parts, places, guest, search);
  std::vector<Box> found;
  Json spots = Json::array();
  visit_nearest_first(search_radius(board, search.center, search.radius), [&](Point offset) {
    const Point middle{search.center.x + offset.x, search.center.y + offset.y};
    const Box box = guest.box_at(middle);
    const auto is_in_the_way = [&](const Box& other) { return rects_overlap(box, other); };
    if (!taken.is_free(box, middle) || std::any_of(found.begin(), found.end(), is_in_the_way) ||
        !area.has_room_for(box, search.edge)) {
      return true;
    }
    found.push_back(box.grown(search.clearance));
    spots.push_back(Json::object({{"x", round_mm(middle.x + guest.origin.x)},
                                  {"y", round_mm(middle.y + guest.origin.y)},
                                  {"distanceMm", round_mm(distance({}, offset))},
                                  {"extent", box_json(box)}}));
    return found.size() < search.count;
  });
  return spots;
}

Json no_space(const Guest& guest, double radius) {
  Json answer = engine_fail("no_space", fill("no free {} x {} mm spot within {} mm",
                                             {plain_number_text(round_mm(guest.width)),
                                              plain_number_text(round_mm(guest.height)), plain_number_text(radius)}));
  answer.set("spots", Json::array());
  return answer;
}

}  // namespace

Json engine_find_space(const CheckInput& input) {
  const BoardModel* board = engine_board(input);
  if (!board) return no_board(input);
  const Json& args = input.args();
  const std::optional<std::vector<PartBody>> bodies = read_bodies(input);
  const std::vector<PartBox> parts = part_boxes(*board, bodies.value_or(std::vector<PartBody>()));
  if (args["check"].is_true()) return check_overlaps(*board, parts, bodies);

  const std::optional<Guest> guest = read_guest(*board, parts, args);
  if (!guest) return engine_fail("bad_args", "part (a designator on the board) or sizeMm [w, h] is required");
  const Json& at = object_arg(args, "at");
  check_members(at, {"x", "y"});
  Search search{{number_arg(at, "x"), number_arg(at, "y")},
                number_arg(args, "clearanceMm", 0.25),
                number_arg(args, "edgeMm", 0.3),
                number_arg(args, "radiusMm", 10),
                std::min<std::size_t>(count_arg(args, "count", 5), kMostSpots),
                !args["copper"].is_false()};
  if (arg_str(args, "near")) {
    const PartBox* near = find_box(*board, parts, text_arg(args, "near"));
    if (!near) return engine_fail("no_such_part", fill("{} is not on the board", {text_arg(args, "near")}));
    search.center = near->box.center();
  } else if (at.is_null()) {
    return engine_fail("bad_args", "near (a designator) or at {x, y} is required");
  }

  const std::vector<PartBody> none;
  const PartPlaces places(*board, bodies ? *bodies : none);
  const Json spots = find_spots(input, *board, parts, places, *guest, search);
  if (spots.empty()) return no_space(*guest, search.radius);
  return Json::object({{"success", true},
                       {"spots", spots},
                       {"part", guest->ref > 0 ? Json(board->refs.text(guest->ref)) : Json()},
                       {"sizeMm", point_pair({guest->width, guest->height})},
                       {"side", guest->bottom ? "bottom" : "top"},
                       {"_hint", kSpotsHint}});
}

}  // namespace eda
