// panelize: plans a manufacturing panel of the board, with V-cuts or mouse-bite tabs
// between the copies.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/stackup.h"
#include "eda-checks/fabrication/panel.h"
#include "eda-checks/fabrication/panel_rules.h"

namespace eda {
namespace {

constexpr std::int64_t kMostBoards = 400;
constexpr double kLeastTabGap = 1.2;
constexpr double kToolingRail = 5;     // mm; a narrower rail has no room for holes and fiducials
constexpr double kFiducialOffset = 5;  // from a tooling hole
constexpr double kClearOfCut = 1.5;    // from a fiducial's middle; its mask opening has a radius of 1 mm
constexpr double kStraight = 0.05;     // mm; an edge that leans less is straight
constexpr double kLabelledRail = 3;    // a narrower rail has no room for the cuts' labels
constexpr double kLineWidth = 0.1, kLabelSize = 1, kBiteDrill = 0.6, kToolingDrill = 2;

constexpr const char* kHint =
    "A plan in panel mm from its lower-left corner. Place each copy of the board shifted by copyShift (board "
    "coordinates plus the shift land it at boardsAt), draw the panel's outline (0, 0, panelMm) and outlineLayer's "
    "lines and texts on the outline layer, drill holes (non-plated mouse bites) and toolingHoles, and place the "
    "fiducials. jlcpcb.rules lists each rule with ok true, false or null (a note).";
constexpr const char* kOutlineHint =
    "Use separation: \"vscore\", or panelize without separation and order the fab's own panel with mouse bites, or "
    "move the outline to a layer the Gerbers leave out.";

// ---- the request

struct Request {
  std::string separation;  // "none", "vscore" or "tabs"
  std::int64_t rows, cols;
  double gap, rail;  // mm
};

Request read_request(const Json& args) {
  const std::string separation = text_arg(args, "separation", "none");
  const bool vscore = separation == "vscore", tabs = separation == "tabs";
  const std::int64_t rows = exact_count(args, "rows", 1), cols = exact_count(args, "cols", 2);
  // The gap defaults to 0 for V-cuts and to 2 mm otherwise, so that a request without gapMm passes
  // the tests below.
  const double gap = exact_number(args, "gapMm", vscore ? 0 : 2), rail = exact_number(args, "railMm", 5);
  // Rows and columns are limited one by one before they are multiplied, so the product can't
  // overflow: it is at most 400 x 400 when it is tested. engine_panelize relies on the limit when
  // it narrows both to int.
  if (rows < 1 || cols < 1 || rows > kMostBoards || cols > kMostBoards || rows * cols > kMostBoards)
    refuse("bad_args", "rows and cols are 1 or more, at most 400 boards");
  if (!vscore && !tabs && separation != "none")
    refuse("bad_args", "separation is none, vscore (V-cut lines, boards edge to edge) or tabs (mouse bites)");
  if (vscore && gap != 0) refuse("bad_args", "V-score boards sit edge to edge: leave gapMm out or pass 0");
  // Written as a negation so that a NaN is refused, too.
  if (!(gap >= 0 && rail >= 0)) refuse("bad_args", "gapMm and railMm are 0 or more");
  if (tabs && gap < kLeastTabGap)
    refuse("bad_args", "mouse bites need a gap of 1.2 mm or more (JLCPCB: 1.6 or 2.0 typical)");
  return {separation, rows, cols, gap, rail};
}

/// Layers of this name keep what a mechanical drawing needs, and reach the fab.
bool is_mechanical_layer(std::string_view layer) {
  if (!layer.starts_with('L')) return false;
  layer.remove_prefix(1);
  if (layer.starts_with('+')) layer.remove_prefix(1);
  // What isn't a number reads as 0 and falls out of the range: L57 and L+60 pass, L73 and Lx
  // don't.
  const long long number = parse_integer(layer).value_or(0);
  return number >= 57 && number <= 72;
}

bool on_bbox_edge(const Box& box, Point p) {
  constexpr double kTolerance = 0.05;
  return std::abs(p.x - box.x0) < kTolerance || std::abs(p.x - box.x1) < kTolerance ||
         std::abs(p.y - box.y0) < kTolerance || std::abs(p.y - box.y1) < kTolerance;
}

/// Whether the milling layer has the outline as well. With slots, windows or a single side there, the tabs hold.
bool is_milled_all_round(const BoardModel& board) {
  return !board.outline.empty() && std::ranges::all_of(ring_sides(board.outline), [&](const auto& side) {
    const Point middle{(side.first.x + side.second.x) / 2, (side.first.y + side.second.y) / 2};
    return std::ranges::any_of(board.milled_lines, [&](const OutlineLine& line) {
      return point_segment_distance(middle, line.start, line.end) < line.width / 2 + kStraight;
    });
  });
}

bool draws_outline_on_mechanical_layer(const BoardModel& board) {
  // Reads the outline's box, so the caller has to know that there is one. A single track with both
  // ends on the edge suffices here, whereas the milled lines have to cover every side.
  const auto is_edge = [&](const Track& track) {
    return is_mechanical_layer(board.layer(track)) && on_bbox_edge(*board.outline_box, track.start) &&
           on_bbox_edge(*board.outline_box, track.end);
  };
  return std::ranges::any_of(board.tracks, is_edge) || is_milled_all_round(board);
}

// ---- the plan

/// Between copies, and where copies meet rails.
std::vector<double> cut_positions(double offset, double pitch, int count, double rail) {
  std::vector<double> positions;
  // The outermost two positions are cuts only where a rail has to come off; otherwise the panel
  // ends there. Offset 5, pitch 50 and 2 copies give 5, 55 and 105 with a 5 mm rail, but without
  // rails, from offset 0, only 50.
  for (int i = 0; i <= count; ++i) {
    if ((i > 0 && i < count) || rail > 0) positions.push_back(round_mm(offset + i * pitch));
  }
  return positions;
}

/// How far from the panel's sides they stand. V-cuts run through the rails, too, and lie the same from both sides.
double fiducial_inset(double rail, const std::vector<double>& cuts_x) {
  double inset = rail / 2 + kFiducialOffset;
  // The cuts come in rising order, so a fiducial pushed past one cut is still tested against the
  // next. A rail of 8 mm starts at 4 + 5 = 9, which is 1 mm from the cut at 8, and moves to 9.5.
  for (const double cut : cuts_x)
    if (std::abs(inset - cut) < kClearOfCut) inset = cut + kClearOfCut;
  return inset;
}

/// `rail_gap`: between the rails and the copies.
PanelPlan panel_plan(const PanelGrid& grid, double rail_gap, const std::vector<double>& cuts_x) {
  // The offset counts on both sides. Two 50 x 30 mm copies in a row, 2 mm apart, with 5 mm rails
  // and a 2 mm rail gap: offset 7, panel 14 + 100 + 2 = 116 by 14 + 30 = 44 mm, copies at (7, 7)
  // and (59, 7).
  const double offset = grid.rail + rail_gap;
  const double width = 2 * offset + grid.cols * grid.board_width + (grid.cols - 1) * grid.gap;
  const double height = 2 * offset + grid.rows * grid.board_height + (grid.rows - 1) * grid.gap;
  PanelPlan plan{round_mm(width), round_mm(height), {}, {}, {}};
  for (int row = 0; row < grid.rows; ++row) {
    for (int col = 0; col < grid.cols; ++col) {
      // Each corner is computed from its index and rounded once, so rounding doesn't add up along
      // a row.
      plan.boards.push_back({round_mm(offset + col * (grid.board_width + grid.gap)),
                             round_mm(offset + row * (grid.board_height + grid.gap))});
    }
  }
  if (grid.rail >= kToolingRail) {
    // Three of each, so that a turned panel is noticed.
    const double c = grid.rail / 2, inset = fiducial_inset(grid.rail, cuts_x);
    // In the middle of the rails, unrounded; rail_features rounds them for the answer. A 5 mm rail
    // on a 116 x 44 mm panel gives holes at (2.5, 2.5), (113.5, 2.5) and (2.5, 41.5).
    plan.tooling_holes = {{c, c}, {width - c, c}, {c, height - c}};
    plan.fiducials = {{inset, c}, {width - inset, c}, {inset, height - c}};
  }
  return plan;
}

Json line_json(Point from, Point to) {
  return Json::object({{"x1", from.x}, {"y1", from.y}, {"x2", to.x}, {"y2", to.y}, {"width", kLineWidth}});
}

Json label_json(double x, double y, int rotation) {
  return Json::object(
      {{"text", "V-CUT"}, {"x", round_mm(x)}, {"y", round_mm(y)}, {"size", kLabelSize}, {"rotation", rotation}});
}

/// Beside the cut, on its other side where the panel ends.
double beside_cut(double cut, double panel_side) { return panel_side - 0.5 < cut + 5.4 ? cut - 5.4 : cut + 0.4; }

Json vcut_drawing(const PanelPlan& plan, double rail, const std::vector<double>& cuts_x,
                  const std::vector<double>& cuts_y) {
  // Rails narrower than 3 mm put the labels outside the panel, at -2 and h + 1 for vertical cuts.
  const bool in_rail = rail >= kLabelledRail;
  const double w = plan.width, h = plan.height;
  Json lines = Json::array(), texts = Json::array();
  for (const double x : cuts_x) {
    lines.push_back(line_json({x, 0}, {x, h}));
    // Each cut is labelled at both ends. On a panel 110 mm wide the label of a cut at 55 stands at
    // x = 55.4, but for a cut at 105 it would come too near the side, so it goes to 99.6.
    texts.push_back(label_json(beside_cut(x, w), in_rail ? rail - 1.3 : -2, 0));
    texts.push_back(label_json(beside_cut(x, w), in_rail ? h - rail + 0.3 : h + 1, 0));
  }
  for (const double y : cuts_y) {
    lines.push_back(line_json({0, y}, {w, y}));
    texts.push_back(label_json(in_rail ? rail - 0.3 : -1, beside_cut(y, h), 90));
    texts.push_back(label_json(in_rail ? w - rail + 1.3 : w + 2, beside_cut(y, h), 90));
  }
  return Json::object({{"lines", lines}, {"texts", texts}});
}

// ---- the answer

/// What the way of separation adds to the plan.
struct Cuts {
  Json separation;
  // Empty lists by default, so that the answer keeps its shape without separation and plan_tabs
  // can append to `lines`.
  Json outline_layer = Json::object({{"lines", Json::array()}, {"texts", Json::array()}});
  Json holes = Json::array();
  Json rules = nullptr;
};

/// What the outline has along which no straight V-cut can run; empty for a rectangle.
std::string_view unfit_edges(const BoardModel& board) {
  const Json::Array& edges = (*board.json)["outlineEdges"].items();
  if (std::ranges::any_of(edges, [](const Json& edge) { return edge["kind"].as_text() == "arc"; }))
    return "the outline has arcs (rounded corners): a V-cut is straight, so the corners come out square or need "
           "milling. Square the corners, or use tabs";
  // A side slants when it leaves both axes by more than 0.05 mm: from (0, 0) to (50, 0.03) is
  // still straight.
  for (const auto& [a, b] : ring_sides(board.outline))
    if (std::abs(a.x - b.x) > kStraight && std::abs(a.y - b.y) > kStraight)
      return "the outline has slanted edges: a V-cut runs straight across the whole panel, so these come out square or "
             "need milling. Square them, or use tabs";
  return {};
}

Cuts plan_vcuts(const PanelGrid& grid, const PanelPlan& plan, const std::vector<double>& cuts_x,
                const EdgeCopper& copper, const CheckInput& input) {
  // The horizontal cuts are made here, but the vertical ones come from the caller, since
  // panel_plan needs them earlier to place the fiducials. The pitch is the bare height because
  // read_request allows no gap with V-cuts.
  const auto cuts_y = cut_positions(grid.rail, grid.board_height, grid.rows, grid.rail);
  Cuts cuts{Json::object({{"kind", "vscore"}, {"cutsX", cuts_x}, {"cutsY", cuts_y}})};
  cuts.outline_layer = vcut_drawing(plan, grid.rail, cuts_x, cuts_y);
  cuts.rules = vscore_rules(grid, plan, board_thickness(engine_stack(input)), copper, cuts_x.size(), cuts_y.size(),
                            unfit_edges(engine_board(input)));
  return cuts;
}

Cuts plan_tabs(const PanelGrid& grid, const PanelPlan& plan, const EdgeCopper& copper, const BoardModel& board) {
  const TabLayout tabs = lay_out_tabs(grid, plan, board);
  Cuts cuts{Json::object({{"kind", "tabs"}, {"tabs", tabs.tabs}})};
  for (const PanelLine& line : tabs.lines) {
    cuts.outline_layer.member("lines").push_back(line_json(line.from, line.to));
  }
  for (const Point& hole : tabs.holes) {
    cuts.holes.push_back(Json::object({{"x", hole.x}, {"y", hole.y}, {"drill", kBiteDrill}, {"plated", false}}));
  }
  cuts.rules = tab_rules(grid, plan, tabs, copper);
  return cuts;
}

Json point_pairs(const std::vector<Point>& points, Point shift = {}) {
  Json pairs = Json::array();
  // Without a shift these are the places themselves. Less the outline's lower-left corner they are
  // the way each copy moves: a board drawn from (100, 80) and placed at (7, 7) shifts by (-93,
  // -73).
  for (const Point& p : points) pairs.push_back(point_pair({p.x - shift.x, p.y - shift.y}));
  return pairs;
}

Json rail_features(const std::vector<Point>& points, const Json& drill, bool wanted) {
  Json features = Json::array();
  for (const Point& p : points) {
    // Not wanted gives an empty list, so the member stays in the answer.
    if (!wanted) break;
    features.push_back(Json::object({{"x", round_mm(p.x)}, {"y", round_mm(p.y)}}));
    // Fiducials pass null and get no drill.
    if (!drill.is_null()) features.mutable_items().back().set("drill", drill);
  }
  return features;
}

Json panel_warnings(const BoardModel& board, const EdgeCopper& copper) {
  Json warnings = Json::array();
  if ((*board.json)["outlineClosed"].is_false())
    warnings.push_back("the board's edge is open: " + board.text("outlineProblem"));
  // An object and not a text: panel_faults takes only texts from a mark's warnings and tells of
  // such copper by `beyondBoard`.
  if (!copper.outside.empty())
    warnings.push_back(Json::object(
        {{"copperOutsideOutline", copper.outside},
         {"why",
          "every copy repeats it into the rails and the neighbouring boards: move it onto the board or delete it"}}));
  return warnings;
}

Json outline_on_mechanical_layer() {
  Json failure = engine_fail("outline_on_mechanical_layer",
                             "the board draws its outline on a mechanical layer, and every copy in the panel brings "
                             "that outline along closed: a router following it cuts each board free, so mouse-bite "
                             "tabs cannot hold");
  failure.set("_hint", kOutlineHint);
  return failure;
}

}  // namespace

Json engine_panelize(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Request request = read_request(input.args());
  // Tested before any use of the box, which draws_outline_on_mechanical_layer reads too.
  if (!board.outline_box) return engine_fail("no_outline", "the board has no outline to step and repeat");
  const Box& outline = *board.outline_box;
  const bool tabs = request.separation == "tabs";
  if (tabs && draws_outline_on_mechanical_layer(board)) return outline_on_mechanical_layer();

  const PanelGrid grid{.board_width = outline.width(),
                       .board_height = outline.height(),
                       .rows = static_cast<int>(request.rows),
                       .cols = static_cast<int>(request.cols),
                       .gap = request.gap,
                       .rail = request.rail};
  const bool vscore = request.separation == "vscore";
  const std::vector<double> cuts_x =
      vscore ? cut_positions(grid.rail, grid.board_width, grid.cols, grid.rail) : std::vector<double>();
  // Only tabs keep the rails a gap away, as the router runs between rail and copy as well.
  // Otherwise the rails touch the copies, and the V-cuts at the rail's width lie on the boards'
  // edges.
  const PanelPlan plan = panel_plan(grid, tabs && grid.rail > 0 ? grid.gap : 0, cuts_x);
  const EdgeCopper copper = edge_copper(board, engine_pours(input));
  Cuts cuts{Json::object({{"kind", "none"}})};
  if (vscore) cuts = plan_vcuts(grid, plan, cuts_x, copper, input);
  if (tabs) cuts = plan_tabs(grid, plan, copper, board);
  // On unless the argument is false outright; the lists may still be empty, when the rails are
  // narrower than 5 mm.
  const bool with_tooling = !input.args()["toolingHoles"].is_false();
  return Json::object({{"success", true},
                       {"rows", grid.rows},
                       {"cols", grid.cols},
                       {"boardMm", point_pair({outline.width(), outline.height()})},
                       {"panelMm", point_pair({plan.width, plan.height})},
                       {"gapMm", grid.gap},
                       {"railMm", grid.rail},
                       {"boardsAt", point_pairs(plan.boards)},
                       {"copyShift", point_pairs(plan.boards, {outline.x0, outline.y0})},
                       {"outlineLayer", cuts.outline_layer},
                       {"holes", cuts.holes},
                       {"toolingHoles", rail_features(plan.tooling_holes, kToolingDrill, with_tooling)},
                       {"fiducials", rail_features(plan.fiducials, nullptr, with_tooling)},
                       {"separation", cuts.separation},
                       {"jlcpcb", cuts.rules},
                       {"nearestCopperToEdge", copper.nearest},
                       {"warnings", panel_warnings(board, copper)},
                       {"_hint", kHint}});
}

}  // namespace eda
