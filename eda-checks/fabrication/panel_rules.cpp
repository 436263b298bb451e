/*
 * Measures how near copper comes to the board's edge, and holds a planned panel against the fab's
 * rules for V-cuts or for tabs. Each check appends a row whose `ok` is true, false or null, and
 * rules_answer sums the rows up as `fits` when they are complete. edge_copper has to run first, as
 * both sets of rules take its rounded clearance. The sets share the row format but not their
 * checks: panel size and rails are judged for V-cuts alone.
 */
#include "eda-checks/fabrication/panel_rules.h"

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/copper_points.h"

namespace eda {
namespace {

constexpr std::size_t kMostOutside = 10;
constexpr std::size_t kMostCuts = 25;
constexpr std::string_view kCutClearanceHint =
    "On the board that the panel was made of: fusion_set_design_rules {druText: \"mdCopperDimension = 0.4mm\"}, then "
    "fusion_repour, then fusion_panelize. Tracks and pads nearer than that have to be moved.";
constexpr double kThinBoard = 0.8, kSmallPiece = 15;  // mm

/// Without an `ok` the rule is a note.
void add_rule(Json& rules, std::string_view rule, const Json& ok, std::string_view detail) {
  rules.push_back(Json::object({{"rule", rule}, {"ok", ok}, {"detail", detail}}));
}

Json rules_answer(const Json& rules) {
  // One false is enough, unmet advice included; null rows are notes and don't count.
  const bool fits = std::ranges::none_of(rules.items(), [](const Json& rule) { return rule["ok"].is_false(); });
  return Json::object({{"rules", rules}, {"fits", fits}});
}

/// A rule that the fab only recommends.
void add_advice(Json& rules, std::string_view rule, bool ok, std::string_view detail) {
  add_rule(rules, rule, ok, detail);
  rules.mutable_items().back().set("advice", true);
}

std::string mm_text(double mm) { return plain_number_text(round_mm(mm)); }

void add_panel_size(const PanelPlan& plan, Json& rules) {
  constexpr double kLeast = 70, kMost = 475;
  const auto [shorter, longer] = std::minmax({plan.width, plan.height});
  // A 500 x 50 mm panel breaks both limits and is told only that it is too large, since more rows
  // or columns can't mend that.
  const char* advice = longer > kMost ? ": too large, take fewer rows or columns"
                       : shorter < kLeast
                           ? ": add rows or columns, or widen the rails (railMm), to reach 70 mm each way"
                           : "";
  add_rule(rules, "panel 70 x 70 mm to 475 x 475 mm", shorter >= kLeast && longer <= kMost,
           fill("{} x {} mm{}", {mm_text(plan.width), mm_text(plan.height), advice}));
}

void add_thickness(std::optional<double> thickness, Json& rules) {
  constexpr const char* kRule = "board 0.6 mm thick or more";
  if (thickness) {
    add_rule(rules, kRule, *thickness >= 0.6, mm_text(*thickness) + " mm (V-cut is not offered on 0.4 mm boards)");
  } else {
    add_rule(rules, kRule, nullptr, "the stack-up's thickness could not be read");
  }
}

void add_cut_clearance(std::optional<double> clearance, Json& rules) {
  constexpr double kLeast = 0.4, kRecommended = 1;
  if (!clearance) return add_rule(rules, "copper 0.4 mm or more from every cut", nullptr, "no copper on the board");
  // Three outcomes: 0.3 mm fails, 0.6 mm passes with a remark, 1 mm passes without one.
  const bool ok = *clearance >= kLeast;
  add_rule(rules, "copper 0.4 mm or more from every cut (1.0 mm recommended, 2.0 mm by tall parts)", ok,
           fill("nearest copper {} mm from the board edge{}",
                {mm_text(*clearance),
                 ok && *clearance < kRecommended ? ": passes, under the 1.0 mm JLCPCB recommends" : ""}));
  // Goes to the row just added. panel_faults shows this hint in place of its general one.
  if (!ok) rules.mutable_items().back().set("hint", kCutClearanceHint);
}

void add_rails(double rail, std::optional<double> thickness, Json& rules) {
  if (!(rail > 0)) {
    return add_rule(
        rules, "rails", nullptr,
        "none: fine for bare boards, assembly needs rails (JLCPCB adds tooling holes and fiducials on them)");
  }
  // An unknown thickness asks for 3 mm only. A board of exactly 0.8 mm counts as thin, so a 3 mm
  // rail fails there and passes at 1.6 mm.
  const double needed = thickness && *thickness <= kThinBoard ? 5 : 3;
  add_rule(rules, "rails 3 mm wide or more (5 mm on 0.8 mm boards and thinner)", rail >= needed,
           fill("{} mm, {} mm needed", {plain_number_text(rail), plain_number_text(needed)}));
}

/// How far the copper stays from the box of the board's edge; below 0 beyond it, where a pad's reach is an estimate.
double edge_gap(const CopperPoint& point, const Box& board) {
  const auto least = [&](const Box& copper) {
    return std::min({copper.x0 - board.x0, board.x1 - copper.x1, copper.y0 - board.y0, board.y1 - copper.y1});
  };
  // The copper's own box counts while it stays inside. If it is missing, or touches or crosses the
  // edge, the point less its reach decides: at 3 mm from the nearest side with a reach of 1.5 mm,
  // the gap is 1.5 mm.
  const double by_shape = point.bounds ? least(*point.bounds) : 0;
  return by_shape > 0 ? by_shape : least({point.at.x, point.at.y, point.at.x, point.at.y}) - point.reach;
}

void add_tab_count(const TabLayout& tabs, Json& rules) {
  constexpr const char* kRule = "at least 2 sets an edge, one every 50 to 60 mm";
  // Asked first, because left-out tabs are a mere note only while the others still hold every
  // copy.
  if (!tabs.holds) {
    add_rule(rules, kRule, false,
             "the tabs don't hold every board: one needs an edge of 6 mm or more, straight for 5 mm. Use V-cuts");
  } else if (tabs.left_out > 0) {
    add_rule(rules, kRule, nullptr,
             fill("{} tab(s) left out where the outline has no straight 5 mm for them; the others hold every board",
                  {std::to_string(tabs.left_out)}));
  } else {
    add_rule(rules, kRule, true, "2 tabs on edges of 15 mm and longer, one more each 55 mm; 1 on shorter edges");
  }
}

}  // namespace

EdgeCopper edge_copper(const BoardModel& board, const Json::Array& pours) {
  const Box box = board.outline_box.value_or(Box());
  EdgeCopper copper;
  const std::vector<CopperPoint> points = copper_points(board, pours);
  // Points into `points`, which must not change until this is read after the loop.
  const CopperPoint* nearest = nullptr;
  for (const CopperPoint& point : points) {
    const auto [x, y] = point.at;
    // The middle decides, edges included: a pad whose middle is inside but whose copper reaches
    // past the edge can give a clearance below 0, and isn't listed as outside.
    if (box.x0 <= x && x <= box.x1 && box.y0 <= y && y <= box.y1) {
      const double clearance = edge_gap(point, box);
      // `nearest` is tested first, as the clearance is empty until a point was taken. Of equally
      // near points the first stays.
      if (nearest && !(*copper.clearance > clearance)) continue;
      nearest = &point;
      copper.clearance = round_mm(clearance);
    } else if (copper.outside.size() < kMostOutside) {
      // The list stops at ten, but the loop goes on, since a later point may still be the nearest.
      copper.outside.push_back(copper_point_json(point));
    }
  }
  if (nearest) {
    copper.nearest = copper_point_json(*nearest);
    copper.nearest.set("mm", *copper.clearance);
  }
  return copper;
}

Json vscore_rules(const PanelGrid& grid, const PanelPlan& plan, std::optional<double> thickness,
                  const EdgeCopper& copper, std::size_t vertical_cuts, std::size_t horizontal_cuts,
                  std::string_view unfit_edges) {
  const double shorter_side = std::min(grid.board_width, grid.board_height);
  // Copies lie edge to edge, so neighbouring cuts are a board's side apart. A rail's width counts
  // as well: a 20 x 12 mm board with 1.5 mm rails gives 1.5 mm, which fails.
  const double closest_cuts = grid.rail > 0 ? std::min(shorter_side, grid.rail) : shorter_side;
  Json rules = Json::array();
  add_panel_size(plan, rules);
  add_thickness(thickness, rules);
  add_cut_clearance(copper.clearance, rules);
  // With rails there is one cut more than copies, without them one less: 25 columns give 26 or 24
  // vertical cuts, so only the latter pass.
  add_rule(rules, "at most 25 cuts each way", vertical_cuts <= kMostCuts && horizontal_cuts <= kMostCuts,
           fill("{} vertical, {} horizontal", {std::to_string(vertical_cuts), std::to_string(horizontal_cuts)}));
  add_rule(rules, "parallel cuts 2 mm apart or more", closest_cuts >= 2,
           fill("closest pair {} mm apart", {mm_text(closest_cuts)}));
  add_rails(grid.rail, thickness, rules);
  add_rule(rules, "straight board edges on the cuts (no arcs)", unfit_edges.empty(),
           unfit_edges.empty() ? "rectangular" : unfit_edges);
  if (shorter_side < kSmallPiece) {
    add_rule(rules, "pieces under 15 mm on a side cost extra", nullptr,
             fill("{} x {} mm boards", {mm_text(grid.board_width), mm_text(grid.board_height)}));
  }
  add_rule(rules, "V-cut is not offered with Economic Assembly", nullptr,
           "order Standard Assembly for an assembled V-cut panel");
  return rules_answer(rules);
}

Json tab_rules(const PanelGrid& grid, const PanelPlan& plan, const TabLayout& tabs, const EdgeCopper& copper) {
  const double longest = std::max(plan.width, plan.height);
  Json rules = Json::array();
  add_rule(rules, "gap between boards 1.2 mm or more (1.6 or 2.0 typical)", grid.gap >= 1.2,
           plain_number_text(grid.gap) + " mm");
  // This row and the one on the rail side are fixed texts and measure nothing: a change of the
  // hole pattern has to be repeated here. 1.0 mm pitch less the 0.6 mm hole leaves the 0.4 mm.
  add_rule(rules, "0.6 mm holes, 5 to a set, 0.35 to 0.4 mm apart", true,
           "five 0.6 mm holes at 1.0 mm pitch (0.4 mm between them), centred a third of a hole into the board");
  add_tab_count(tabs, rules);
  add_rule(rules, "no mouse bites on the rail side", true, "holes on the board side only");
  add_advice(rules, "longest panel side under 250 mm (recommended)", longest < 250, mm_text(longest) + " mm");
  if (copper.clearance) {
    add_advice(rules, "copper clear of the bitten edge", *copper.clearance >= 0.5,
               fill("nearest copper {} mm from the board edge (mouse bites leave about 0.5 mm of rough edge)",
                    {mm_text(*copper.clearance)}));
  }
  return rules_answer(rules);
}

}  // namespace eda
