// silk_designators: one designator beside each part, clear of pads, bodies and other designators.

#include <algorithm>
#include <array>
#include <unordered_set>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/board_area.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/base/silk_labels.h"
#include "eda-checks/checks.h"
#include "eda-checks/fabrication/silk_over_pads.h"

namespace eda {
namespace {

// Goes out with each successful reply as _hint. It tells the caller to pass applyArgs on to
// apply_silkscreen, so its wording has to follow the members that the reply really has.
constexpr const char* kHint =
    "A plan: every label upright (or turned 90 beside the part), one size, beside its own part, clear of pads by "
    "padClearance and of other bodies and labels. Send applyArgs to apply_silkscreen, then read silk_state back and "
    "check no label touches a pad with the tool's own text boxes. unplaced parts had no clear spot: try minSize for "
    "them (refs), move the part, or place the label by hand.";

// The board's bounding box is shrunk by this much on each side before a label, with its margin,
// has to fit in it.
constexpr double kEdgeMargin = 0.2;
// Added only to labels that are already placed. A candidate is tested without it, so two labels
// end up 0.1 mm apart and not 0.2.
constexpr double kLabelClearance = 0.1;
// The smallest size also keeps the wanted height above zero, which find_spot divides by.
constexpr double kSizeStep = 0.1, kSmallestSize = 0.1;
// Bounds for numbers that no board has: a text this tall, a part this long.
constexpr double kLargestSize = 100, kLongestPart = 500;

// Both are clamped by engine_silk_designators before the planner sees them: smallest is at least
// 0.1 and at most wanted.
struct TextSizes {
  double wanted, smallest;  // heights in mm
};

/// The length of a designator's text at the wanted height, and the margin to keep around it.
struct TextMetrics {
  // The length runs along the reading direction and holds for the wanted height. find_spot scales
  // it down for smaller heights but keeps the margin as it is.
  double length, margin;
};

/// Taken from the text as it stands now, whose font nobody else knows.
TextMetrics measure_text(const SilkPart& part, const std::string& ref, double size) {
  const Json& name = (*part.json)["name"];
  const double size_now = name["size"].as_double();
  // Without a usable size or label box the length is estimated at 0.8 of the height per character:
  // R12 at 1 mm gives 2.4 mm, with a margin of 0.15.
  if (!(size_now > 0) || !part.label || !(part.label->width() > 0)) {
    return {static_cast<double>(ref.size()) * size * 0.8, 0.15};
  }
  // A label that stands on its side has its length along y, so width and height change roles.
  const bool turned = is_quarter_turn(name["rotation"].as_double());
  const double along = turned ? part.label->height() : part.label->width();
  const double across = turned ? part.label->width() : part.label->height();
  // What the box is taller than the text is taken as margin, half on each side. A box of 3.2 by
  // 1.2 around text of size 1 gives a margin of 0.1 and a length of 3.0; at a wanted height of 0.8
  // that length becomes 2.4.
  const double margin = std::clamp((across - size_now) / 2, 0.0, 0.3);
  // The lower bound of half the text height keeps the length positive when the margins would use
  // up a short box.
  return {std::max(along - 2 * margin, size_now / 2) * size / size_now, margin};
}

// ---- places beside a part

enum class At { above, below, right, left, right_turned, left_turned };
// In the order of At, since planned_label uses the enum's value as the index.
constexpr std::array<const char*, 6> kAtNames{"above", "below", "right", "left", "right, turned", "left, turned"};

// Turned labels swap their extents in label_box and are anchored at the right edge in
// planned_label.
bool is_turned(At at) { return at == At::right_turned || at == At::left_turned; }

/// `offset` slides the text along the part's side, from its middle.
Box label_box(At at, const Box& part, double length, double height, double gap, double offset) {
  if (is_turned(at)) std::swap(length, height);  // from here on the extents along x and y
  // The offset is added to both coordinates, but each case below uses only one of them: x for
  // above and below, y for the places at the sides.
  const Point middle{part.center().x + offset, part.center().y + offset};
  // For a part from (0, 0) to (2, 1), a text of 3 by 1 and a gap of 0.2, above gives x -0.5 to 2.5
  // and y 1.2 to 2.2. Turned at the right it gives x 2.2 to 3.2 and y -1 to 2.
  switch (at) {
    case At::above: return {middle.x - length / 2, part.y1 + gap, middle.x + length / 2, part.y1 + gap + height};
    case At::below: return {middle.x - length / 2, part.y0 - gap - height, middle.x + length / 2, part.y0 - gap};
    case At::right:
    case At::right_turned: return {part.x1 + gap, middle.y - height / 2, part.x1 + gap + length, middle.y + height / 2};
    default: return {part.x0 - gap - length, middle.y - height / 2, part.x0 - gap, middle.y + height / 2};
  }
}

/// 0, -0.5, 0.5, -1, 1 ... to a little beyond the ends of a side.
std::vector<double> slide_offsets(double length) {
  std::vector<double> offsets{0};
  // A side of 2 mm gives 0, -0.5, 0.5, -1, 1, -1.5 and 1.5. The cap on the length bounds the list
  // at 1003 offsets, however large a box the input claims.
  const double farthest = min_number(length, kLongestPart) * 0.5 + 0.5;
  for (double offset = 0.5; offset <= farthest; offset += 0.5) {
    offsets.push_back(-offset);
    offsets.push_back(offset);
  }
  return offsets;
}

// The box is that of the bare text, without margin or clearance; size is the text height.
struct Spot {
  At at;
  Box box;
  double size;
};

/// The first place beside the part that `is_clear`, the preferred ones first.
template <typename IsClear>
std::optional<Spot> find_place(const Box& part, bool bottom, double length, double height, double gap,
                               IsClear is_clear) {
  // Offsets are the outer loop, so each place is tried centred before any of them slides. The
  // height is handed on unswapped, as label_box does the swap for turned text.
  const auto try_places = [&](const std::vector<At>& places, double side, double distance) -> std::optional<Spot> {
    for (const double offset : slide_offsets(side)) {
      for (const At at : places) {
        const Box box = label_box(at, part, length, height, distance, offset);
        if (is_clear(box)) return Spot{at, box, height};
      }
    }
    return std::nullopt;
  };
  std::vector<At> beside{At::right, At::left};
  // Labels on the bottom stay upright; the turned places are tried only on the top, after the
  // upright ones at the same offset.
  if (!bottom) beside.insert(beside.end(), {At::right_turned, At::left_turned});
  // All places and offsets are tried at the near distance before any at the far one. With a gap of
  // 0.2, a label slid along the side at 0.2 mm wins over a centred one at 0.6 mm.
  for (const double distance : {gap, 3 * gap}) {
    if (const auto spot = try_places({At::above, At::below}, part.width(), distance)) return spot;
    if (const auto spot = try_places(beside, part.height(), distance)) return spot;
  }
  return std::nullopt;
}

// ---- the plan

struct Plan {
  // Replaced by each pass, so in the end it holds the last pass alone.
  Json planned = Json::array();
  // Grows over the passes, since a part that failed once is not tried again.
  Json unplaced = Json::array();
};

// Plans greedily: each label takes the first clear place and then blocks it for the labels after
// it. It keeps a reference to the silk parts, and the selection points into them, so they must
// outlive the planner and stay where they are.
class DesignatorPlanner {
 public:
  // The board must have an outline box, as it is dereferenced here. Parts without a box are still
  // indexed, with kNoBox, so that an index from bodies_ is also the part's index in silk.parts.
  DesignatorPlanner(const BoardModel& board, const SilkParts& silk, TextSizes sizes, double gap, double pad_clearance)
      : silk_(silk),
        area_(board),
        board_box_(*board.outline_box),
        sizes_(sizes),
        gap_(gap),
        bodies_(silk.parts, [](const SilkPart& part) { return part.box.value_or(kNoBox); }) {
    // Top first, so that pads_[part.bottom] picks the right side: false is 0 and true is 1.
    for (const bool bottom : {false, true}) {
      std::vector<Box> pads;
      for (const Pad& pad : board.pads) {
        // The clearance goes into the pad boxes once, which leaves is_clear with a plain overlap
        // test.
        if (pad_on_side(pad, bottom)) pads.push_back(pad_rect_bounds(pad).grown(pad_clearance));
      }
      pads_.emplace_back(std::move(pads));
    }
  }

  /// A part that finds no place keeps its designator where it is, and everything
  /// is planned again around that.
  Plan plan(std::vector<const SilkPart*> selection) {
    // Designators outside the selection stay where they are and are obstacles from the start.
    // Those of the selected parts are not, because the plan is to move them.
    fixed_labels_ = labels_of_others(selection);
    Plan plan;
    // Ends because each pass with failures takes at least one part out of the selection, and an
    // empty selection has no failures.
    while (true) {
      const Json unplaced = plan_once(selection, plan);
      if (unplaced.empty()) return plan;
      std::unordered_set<std::string> refs;
      for (const Json& entry : unplaced.items()) {
        refs.insert(entry["ref"].as_text());
        plan.unplaced.push_back(entry);
      }
      // Goes by designator and not by part, so parts that share one leave the selection together.
      const auto is_unplaced = [&](const SilkPart* part) { return refs.contains(ref(*part)); };
      // Has to run before the erase below, which drops these very parts from the selection.
      for (const SilkPart* part : selection)
        if (is_unplaced(part)) add_label_now(*part, fixed_labels_);
      std::erase_if(selection, is_unplaced);
    }
  }

 private:
  using Labels = std::array<std::vector<Box>, 2>;  // on the top and on the bottom, with their clearance

  const std::string& ref(const SilkPart& part) const { return silk_.refs.text(part.ref); }

  static void add_label_now(const SilkPart& part, Labels& labels) {
    if (const auto box = part.designator_box()) labels[part.bottom].push_back(box->grown(kLabelClearance));
  }

  Labels labels_of_others(const std::vector<const SilkPart*>& selection) const {
    std::unordered_set<NameId> selected;
    for (const SilkPart* part : selection) selected.insert(part->ref);
    Labels labels;
    for (const SilkPart& part : silk_.parts) {
      if (!selected.contains(part.ref)) add_label_now(part, labels);
    }
    return labels;
  }

  /// Replaces `plan.planned` and returns the parts without a place.
  Json plan_once(const std::vector<const SilkPart*>& selection, Plan& plan) {
    // Starts over from the fixed labels, so that nothing reserved in an earlier pass blocks a
    // place now.
    labels_ = fixed_labels_;
    plan.planned = Json::array();
    Json unplaced = Json::array();
    // The order decides the result, as each label that is placed takes room from the later ones.
    for (const SilkPart* one : larger_box_first(selection)) {
      const SilkPart& part = *one;
      // A part whose label is hidden is neither planned nor reported as unplaced.
      if (!part.label_shown) continue;
      const char* problem = nullptr;
      // This test has to come first: is_off_board and find_spot both dereference the box.
      if (!part.box)
        problem = "no body or pads to place it by";
      else if (is_off_board(*part.box))
        problem = "the part is off the board: place it first (move_parts)";
      if (problem) {
        unplaced.push_back(Json::object({{"ref", ref(part)}, {"why", problem}}));
      } else if (const auto spot = find_spot(part)) {
        plan.planned.push_back(planned_label(part, *spot));
      } else {
        unplaced.push_back(Json::object({{"ref", ref(part)},
                                         {"why", "no clear spot beside the part"},
                                         {"triedSizes", Json::array({sizes_.wanted, sizes_.smallest})}}));
      }
    }
    return unplaced;
  }

  // True only when the box lies wholly outside the outline's bounding box. A part that hangs over
  // the edge still gets a label.
  bool is_off_board(const Box& box) const {
    return box.x1 < board_box_.x0 || box.x0 > board_box_.x1 || box.y1 < board_box_.y0 || box.y0 > board_box_.y1;
  }

  // Needs a part with a box. On success it also reserves the place in labels_, so a call changes
  // what later calls find.
  std::optional<Spot> find_spot(const SilkPart& part) {
    const TextMetrics text = measure_text(part, ref(part), sizes_.wanted);
    // Steps of 0.1 add up rounding errors; the small slack keeps the smallest size from being
    // skipped for one. From 1.0 down to 0.8 the heights tried are 1.0, 0.9 and 0.8.
    for (double size = sizes_.wanted; size >= sizes_.smallest - 1e-9; size -= kSizeStep) {
      const auto spot = find_place(*part.box, part.bottom, text.length * size / sizes_.wanted, size, gap_,
                                   [&](const Box& box) { return is_clear(part, box.grown(text.margin)); });
      if (!spot) continue;
      // Includes this text's own margin and the clearance, since later candidates bring only their
      // own margin.
      labels_[part.bottom].push_back(spot->box.grown(text.margin + kLabelClearance));
      return spot;
    }
    return std::nullopt;
  }

  // The label comes with its text margin already added.
  bool is_clear(const SilkPart& part, const Box& label) const {
    const Box area = board_box_.grown(-kEdgeMargin);
    // Written as a negated "is inside", so that a box with a NaN coordinate is refused too.
    if (!(label.x0 >= area.x0 && label.y0 >= area.y0 && label.x1 <= area.x1 && label.y1 <= area.y1)) return false;
    if (!area_.has_room_for(label)) return false;  // in a notch or a slot
    if (pads_[part.bottom].overlaps(label)) return false;
    const std::vector<Box>& labels = labels_[part.bottom];
    if (std::ranges::any_of(labels, [&](const Box& other) { return rects_overlap(label, other); })) {
      return false;
    }
    return std::ranges::none_of(bodies_.near(label), [&](std::size_t i) {
      const SilkPart& other = silk_.parts[i];
      // The part's own body is no obstacle: the text margin can be up to 0.3 mm, more than the
      // default gap of 0.2, and would then reach into it.
      return other.bottom == part.bottom && ref(other) != ref(part) && rects_overlap(label, *other.box);
    });
  }

  Json planned_label(const SilkPart& part, const Spot& spot) const {
    // The x of the plan is the box's right edge for turned text and for the bottom side, otherwise
    // the left edge; y is the lower edge in each case. The turned box from (2.2, -1) to (3.2, 2)
    // gives x 3.2, y -1 and rotation 90.
    const bool by_right_end = is_turned(spot.at) || part.bottom;
    return Json::object({{"ref", ref(part)},
                         {"x", round_mm(by_right_end ? spot.box.x1 : spot.box.x0)},
                         {"y", round_mm(spot.box.y0)},
                         {"size", round_mm(spot.size)},
                         {"rotation", is_turned(spot.at) ? 90 : 0},
                         {"side", part.bottom ? "bottom" : "top"},
                         {"at", kAtNames[static_cast<std::size_t>(spot.at)]}});
  }

  const SilkParts& silk_;
  BoardArea area_;
  Box board_box_;
  TextSizes sizes_;
  double gap_;
  BoxIndex bodies_;             // of all parts
  std::vector<BoxIndex> pads_;  // on the top and on the bottom, with their clearance
  // The fixed ones last over all passes and only gain labels; labels_ is the working copy of one
  // pass.
  Labels fixed_labels_, labels_;
};

/// All parts, or those that a list of designators names.
std::vector<const SilkPart*> select_parts(const SilkParts& silk, const std::optional<std::vector<std::string>>& refs) {
  // Holds pointers into silk.parts, which must not be changed or moved while the selection is in
  // use.
  std::vector<const SilkPart*> selection;
  for (const SilkPart& part : silk.parts)
    if (!refs || (part.ref >= 0 && refs_filter_hits(refs, silk.refs.text(part.ref)))) selection.push_back(&part);
  return selection;
}

/// Those of the designators that no part has.
std::vector<std::string> missing_parts(const SilkParts& silk, std::vector<std::string> refs) {
  // Works on its own copy of the list and compares without regard to case. What is left keeps the
  // caller's order and spelling.
  std::erase_if(refs, [&](const std::string& ref) {
    return std::ranges::any_of(silk.parts, [&](const SilkPart& part) {
      return part.ref >= 0 && ascii_iequals(silk.refs.text(part.ref), ref);
    });
  });
  return refs;
}

// Narrows the plan to what the apply step is given; side and at stay behind in planned.
Json apply_args(const Json& planned) {
  Json names = Json::array();
  for (const Json& label : planned.items()) {
    names.push_back(Json::object({{"ref", label["ref"]},
                                  {"x", label["x"]},
                                  {"y", label["y"]},
                                  {"size", label["size"]},
                                  {"rotation", label["rotation"]}}));
  }
  return Json::object({{"names", names}});
}

}  // namespace

Json engine_silk_designators(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  const double size = number_arg(args, "size", 1), pad_clearance = number_arg(args, "padClearance", 0.15);
  // Tests the size as asked for, before the limits below change it.
  if (size < 0.5) {
    return engine_fail("bad_args", "size is the text height in mm, 0.5 or more (JLCPCB reads 1.0 mm and up reliably)");
  }
  if (!board.outline_box) return engine_fail("no_outline", "the board has no outline");
  const Json& companion = engine_companion(input, "silk");
  if (companion.is_null()) {
    return engine_fail("bad_args", "pass silk_state as silk: each part's body box and designator");
  }

  const double longer_side = std::max(board.outline_box->width(), board.outline_box->height());
  TextSizes sizes;
  // Text is never taller than the board's longer side: size 5 on a board of 3 by 2 mm becomes 3.
  // The lower bound comes last so that wanted can't fall below kSmallestSize, which std::clamp on
  // the next line needs for its range to be valid.
  sizes.wanted = std::max(std::min({size, longer_side, kLargestSize}), kSmallestSize);
  // Without minSize both heights are the same and only one size is tried.
  sizes.smallest = std::clamp(number_arg(args, "minSize", size), kSmallestSize, sizes.wanted);

  const SilkParts silk = read_silk_parts(companion, board);
  const auto refs = arg_texts(args, "refs");
  const std::vector<std::string> missing = missing_parts(silk, refs.value_or(std::vector<std::string>()));
  // Fails only if none of the named parts exists; otherwise the known ones are planned and the
  // rest returned as notFound. A missing name implies that refs was given, so it can be
  // dereferenced here.
  if (!missing.empty() && missing.size() == refs->size()) return no_such_parts(missing);
  std::vector<const SilkPart*> selection = select_parts(silk, refs);
  // Taken before the onlyOnPads filter, which is built on it, and returned as onPadsBefore.
  const Json on_pads = designators_on_pads(selection, board, pad_clearance);
  const auto is_on_pad = [&](const SilkPart* part) {
    const Json& ref = (*part->json)["ref"];
    return std::ranges::any_of(on_pads.items(), [&](const Json& label) { return label["ref"] == ref; });
  };
  if (args["onlyOnPads"].is_true()) std::erase_if(selection, std::not_fn(is_on_pad));
  // The planner lives only for this statement; the plan it returns holds JSON of its own and no
  // pointers into the parts.
  const Plan plan = DesignatorPlanner(board, silk, sizes, number_arg(args, "gap", 0.2), pad_clearance).plan(selection);
  return Json::object({{"success", true},
                       {"planned", plan.planned},
                       {"unplaced", plan.unplaced},
                       {"onPadsBefore", on_pads},
                       {"sizeMm", size},
                       {"applyArgs", apply_args(plan.planned)},
                       {"notFound", missing},
                       {"_hint", kHint}});
}

}  // namespace eda
