// footprint_from_land_pattern: a complete footprint layout from a datasheet's numbers.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/writers/land_pads.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A layout, not a library: write it in the tool's own footprint format (overlay is the silkscreen, fab the assembly "
    "outline, courtyard the keep-out), then check padTable against the datasheet. With body.height, generate_body "
    "makes the 3D body to attach.";
constexpr const char* kProblemHint =
    "Give the datasheet's RECOMMENDED LAND PATTERN numbers (mm): chip {span, padLength, padWidth}; dual/sot {pins | "
    "leftPins+rightPins, pitch, span (pad centre to pad centre across), padLength, padWidth}; quad {pins | "
    "pinsPerSideX+pinsPerSideY, pitch, span, spanY?, padLength, padWidth}; bga {rows, cols, pitch, ballPad, missing?}; "
    "plus exposedPad {w, h} and body {w, l, height?}.";
constexpr const char* kMadeAnew =
    ". If this footprint was written, take it away first with fusion_remove_footprint, before a component uses it";

// In mm. Pieces between pads that are shorter than this are left out.
constexpr double kShortestSilk = 0.2;
constexpr double kDotRadius = 0.15;

struct LayoutLine {
  const char* layer;
  Point from, to;
  double width;

  Json json() const {
    return Json::object(
        {{"layer", layer}, {"x1", from.x}, {"y1", from.y}, {"x2", to.x}, {"y2", to.y}, {"width", width}});
  }
};
using Lines = std::vector<LayoutLine>;

void add_line(Lines& lines, const char* layer, Point from, Point to, double width) {
  // Both ends are rounded in the same way, so lines that share a corner still meet in it.
  lines.push_back({layer, {round_mm(from.x), round_mm(from.y)}, {round_mm(to.x), round_mm(to.y)}, width});
}

void add_closed_line(Lines& lines, const char* layer, const Ring& points, double width) {
  for (const auto& [a, b] : ring_sides(points)) add_line(lines, layer, a, b, width);
}

// ---- silkscreen

struct SilkStyle {
  double width, clearance;  // clearance between line and copper
};

/// One side of the body outline: along x at this y, or along y at this x.
struct BodyEdge {
  bool horizontal;
  double at, from, to;

  Point point(double along) const { return horizontal ? Point{along, at} : Point{at, along}; }
};

/// Draws the edge where it keeps clear of the pads.
void silk_edge_segments(const std::vector<LandPad>& pads, const BodyEdge& edge, const SilkStyle& silk, Lines& lines) {
  std::vector<std::pair<double, double>> blocked;
  for (const LandPad& pad : pads) {
    // An edge is the middle of the drawn line, so half the line's width comes on top of the
    // clearance: 0.2 + 0.15 / 2 = 0.275 mm by default.
    const Box box = pad.box().grown(silk.clearance + silk.width / 2);
    // Strict comparisons: an edge that just touches the grown box has exactly the clearance and is
    // drawn.
    const bool crosses = edge.horizontal ? box.y0 < edge.at && edge.at < box.y1 : box.x0 < edge.at && edge.at < box.x1;
    if (crosses) blocked.push_back(edge.horizontal ? std::pair(box.x0, box.x1) : std::pair(box.y0, box.y1));
  }
  // The sweep below goes one way along the edge and needs the blocked stretches by their start.
  std::ranges::stable_sort(blocked, [](const auto& a, const auto& b) { return a.first < b.first; });
  double cursor = edge.from;
  const auto draw_to = [&](double end) {
    // Also drops negative lengths, which come up when stretches overlap or the edge begins inside
    // one.
    if (end - cursor >= kShortestSilk) add_line(lines, "overlay", edge.point(cursor), edge.point(end), silk.width);
  };
  for (const auto& [start, end] : blocked) {
    // Without this, the next call would draw past the end of the edge.
    if (start >= edge.to) break;
    draw_to(start);
    // A stretch may end before an earlier one does, and must not take the cursor back. An edge
    // from -2 to 2 with -1 to 0 and -0.5 to 1 blocked is drawn from -2 to -1 and from 1 to 2.
    cursor = std::max(cursor, end);
  }
  draw_to(edge.to);
}

void add_body_silk(const std::vector<LandPad>& pads, const Box& body, const SilkStyle& silk, Lines& lines) {
  // Half a line width outward, so that the line's inner side lies on the body's outline: with the
  // default width, a body 5 wide gets its line at 2.575.
  const Box outline = body.grown(silk.width / 2);
  for (const BodyEdge& edge :
       {BodyEdge{true, outline.y1, outline.x0, outline.x1}, BodyEdge{true, outline.y0, outline.x0, outline.x1},
        BodyEdge{false, outline.x0, outline.y0, outline.y1}, BodyEdge{false, outline.x1, outline.y0, outline.y1}}) {
    silk_edge_segments(pads, edge, silk, lines);
  }
}

// ---- the other layers

/// With a cut corner at pin 1.
void add_fab_outline(const Box& body, Lines& lines) {
  // A quarter of the shorter side, at most 1 mm: 0.4 for a body of 3 x 1.6, and 1 for one of 5 x
  // 5.
  const double chamfer = std::min(std::min(body.width(), body.height()) * 0.25, 1.0);
  add_closed_line(lines, "fab",
                  {{body.x0 + chamfer, body.y1},
                   {body.x1, body.y1},
                   {body.x1, body.y0},
                   {body.x0, body.y0},
                   {body.x0, body.y1 - chamfer}},
                  0.1);
}

/// Beside the first pad, or beside a body that would hide it there.
Point pin_1_dot(const std::string& family, const LandPad& first, const Box& extents, const std::optional<Box>& body,
                const SilkStyle& silk) {
  const double gap = silk.clearance + kDotRadius;
  // Diagonally off the corner of pads and body together, as the caller has joined both into the
  // extents.
  if (family == "bga") return {extents.x0 - gap, extents.y1 + gap};
  // A pad 1 wide at x = -2.5 ends at -3; less the default gap of 0.35 and a line width of 0.15,
  // that gives -3.5.
  const Point dot{first.x - first.w / 2 - gap - silk.width, first.y};
  // A large body may reach out past the pads. The dot then moves to the left of it and stays at
  // the pad's height.
  const bool is_hidden = body && rects_overlap(Box{dot.x, dot.y, dot.x, dot.y}.grown(kDotRadius), *body);
  return is_hidden ? Point{body->x0 - gap - silk.width, first.y} : dot;
}

/// Outward to the 0.01 mm grid.
Box courtyard_box(const Box& extents, double margin) {
  const Box box = extents.grown(margin);
  // Floor on the low sides and ceil on the high ones can make the box larger but not smaller: with
  // a margin of 0.25, a left end of -3.123 goes to -3.373 and then to -3.38.
  return {std::floor(box.x0 * 100) / 100, std::floor(box.y0 * 100) / 100, std::ceil(box.x1 * 100) / 100,
          std::ceil(box.y1 * 100) / 100};
}

/// Nothing without both sizes: the footprint is then made without an outline.
std::optional<Box> read_body(const Json& body) {
  const ArgumentPlace place("body");
  check_members(body, {"w", "l", "h", "height"});
  const std::optional<double> w = exact_number(body, "w");
  std::optional<double> l = exact_number(body, "l");
  // The member h stands in for a missing l; height is accepted above but not read here.
  if (!l) l = exact_number(body, "h");
  if (!w || !l) {
    // One size alone makes no outline, so it is passed to ignore_argument instead of being dropped
    // without a word.
    if (w) ignore_argument("w", body["w"]);
    if (l) ignore_argument("l", *l);
    return std::nullopt;
  }
  return Box{-*w / 2, -*l / 2, *w / 2, *l / 2};
}

std::string describe(const Json& args, std::size_t pads) {
  // A description from the arguments wins. Otherwise one is put together, such as "SO8 dual, 1.27
  // mm pitch, 8 pads (from the datasheet land pattern)"; an exposed pad is in that count.
  if (arg_str(args, "description")) return text_arg(args, "description");
  const std::optional<double> pitch = exact_number(args, "pitch");
  return fill("{} {}{}, {} pads (from the datasheet land pattern)",
              {text_arg(args, "name"), text_arg(args, "family", "dual"),
               pitch ? fill(", {} mm pitch", {plain_number_text(*pitch)}) : "", std::to_string(pads)});
}

/// What is wrong with the sizes that aren't the pads'; empty for nothing.
std::string size_problem(const std::optional<Box>& body, const SilkStyle& silk, double margin) {
  // Negated tests, so that NaN counts as a problem.
  if (body && !(body->width() > 0 && body->height() > 0)) return "the body's sizes have to be more than 0 mm";
  if (!(silk.width > 0 && silk.clearance >= 0 && margin >= 0))
    return "silkWidth has to be more than 0 mm, silkClearance and courtyard 0 or more";
  return {};
}

/// What is likely another part than the one meant, though it was asked for.
Json sot_warnings(const Json& args) {
  const double left = exact_number(args, "leftPins", 0), right = exact_number(args, "rightPins", 0);
  const double pitch = exact_number(args, "pitch", 0), fewer = std::min(left, right), more = std::max(left, right);
  Json warnings = Json::array();
  // A datasheet's pitch for a SOT-23 goes from a lead to the one between it and the next, on the other side; the two on
  // one side are twice as far apart. Those are then some two thirds of the span apart or more, and half of it with the
  // pitch itself.
  if (fewer == 1 && more == 2 && pitch <= 0.55 * exact_number(args, "span", 0)) {
    // A pitch of 0.95 with a span of 2 is under the limit of 1.1 and gets the warning, which
    // proposes 1.9; with that pitch the test no longer holds.
    warnings.push_back(
        fill("The two pads on one side are {} mm apart. A SOT-23's two leads are twice its datasheet's pitch apart: "
             "pass pitch {} if this is such a part{}",
             {plain_number_text(pitch), plain_number_text(round_mm(2 * pitch)), kMadeAnew}));
  }
  // With one pad on the left and two on the right, the warning proposes 2 and 1. It may come
  // together with the one above; an empty left side doesn't count.
  if (0 < left && left < right) {
    warnings.push_back(
        fill("Pad 1 is on the side with fewer pads. On SOT packages the numbers begin on the other one, so that a "
             "SOT-23's lone lead is 3: pass leftPins {} and rightPins {} if this is such a part{}",
             {plain_number_text(right), plain_number_text(left), kMadeAnew}));
  }
  // The leads are named 1 and 2 by their place in the table, and the exposed pad is 3 unless the
  // arguments give it a number.
  if (fewer == 0 && more == 2 && exact_object(args, "exposedPad").is_object()) {
    warnings.push_back(
        "The two leads are 1 and 2. A DPAK's are 1 and 3: if this is such a part, give the pads its datasheet's "
        "numbers with fusion_edit_footprint {renumber: {map: {old: new}}}, before a component uses them");
  }
  return warnings;
}

Json problem_answer(const std::string& problem) {
  Json answer = engine_fail("bad_args", problem);
  answer.set("_hint", kProblemHint);
  return answer;
}

Json pad_json(const LandPad& pad) {
  return Json::object({{"name", pad.name},
                       {"x", pad.x},
                       {"y", pad.y},
                       {"w", pad.w},
                       {"h", pad.h},
                       {"shape", pad.shape},
                       {"cornerRatio", pad.shape == "roundrect" ? 0.25 : 0.0},
                       {"hole", 0.0}});
}

}  // namespace

Json engine_footprint_from_land_pattern(const CheckInput& input) {
  const Json& args = input.args();
  if (text_arg(args, "name").empty()) return engine_fail("bad_args", "name is required");
  // land_pads and the tests below compare the family in lower case.
  const std::string family = lower(text_arg(args, "family", "dual"));
  const std::optional<Box> body = read_body(exact_object(args, "body"));
  const auto [pads, pad_problem] = land_pads(args, family);
  const SilkStyle silk{exact_number(args, "silkWidth").value_or(0.15),
                       exact_number(args, "silkClearance").value_or(0.2)};
  const double margin = exact_number(args, "courtyard").value_or(0.25);
  // The pads' problem goes first, and the other sizes aren't looked at then.
  const std::string problem = pad_problem.empty() ? size_problem(body, silk, margin) : pad_problem;
  if (!problem.empty()) return problem_answer(problem);

  Box extents = kNoBox;
  for (const LandPad& pad : pads) extents = joined(extents, pad.box());
  Lines lines;
  if (body) {
    add_body_silk(pads, *body, silk, lines);
    add_fab_outline(*body, lines);
    // From here on the extents hold pads and body alike, so that the courtyard and the dot of a
    // BGA keep outside both.
    extents = joined(extents, *body);
  }
  const Box courtyard = courtyard_box(extents, margin);
  add_closed_line(lines, "courtyard", box_ring(courtyard), 0.05);

  // The pads go out twice: with all their fields, and as short rows to hold against the datasheet.
  Json pad_records = Json::array(), pad_table = Json::array(), line_records = Json::array(), discs = Json::array();
  for (const LandPad& pad : pads) {
    pad_records.push_back(pad_json(pad));
    pad_table.push_back(Json::array({pad.name, pad.x, pad.y, pad.w, pad.h}));
  }
  for (const LayoutLine& line : lines) line_records.push_back(line.json());
  // A chip gets a dot for pin 1 when the arguments call it polarized; the other families get one
  // in any case.
  if (flag_arg(args, "polarized") || family != "chip") {
    // front() needs a pad. An empty table comes back from land_pads with the problem "no pads",
    // which has already returned above.
    const Point dot = pin_1_dot(family, pads.front(), extents, body, silk);
    discs.push_back(
        Json::object({{"layer", "overlay"}, {"x", round_mm(dot.x)}, {"y", round_mm(dot.y)}, {"r", kDotRadius}}));
  }
  Json answer = Json::object({{"success", true},
                              {"name", args["name"]},
                              {"description", describe(args, pads.size())},
                              {"units", "mm"},
                              {"frame", "Y up, origin at the centre, pin 1 top-left"},
                              {"pads", pad_records},
                              {"lines", line_records},
                              {"discs", discs},
                              {"courtyardMm", Json::array({courtyard.x0, courtyard.y0, courtyard.x1, courtyard.y1})},
                              {"body", args["body"]},
                              {"padTable", pad_table},
                              {"_hint", kHint}});
  // The member is left out when there is nothing to warn about.
  if (const Json warnings = family == "sot" ? sot_warnings(args) : Json::array(); !warnings.empty())
    answer.set("warnings", warnings);
  return answer;
}

}  // namespace eda
