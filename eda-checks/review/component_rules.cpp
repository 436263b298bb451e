// Rules of the board review on components, their pads and the board's outline.

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "core/base/numbers.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/review/board_rules.h"

namespace eda {
namespace {

// Compared with text already in lower case, so new entries belong in lower case too.
constexpr std::string_view kPlaceholders[] = {"comment", "value", "*",         "?",          "n/a",  "na",
                                              "tbd",     "xxx",   "component", "designator", "part", "unknown"};
// A distance, not a share of a grid step, so the same deviation is allowed on coarse and fine
// grids.
constexpr double kGridToleranceMm = 0.001;

/// How often each designator occurs; those without text don't count.
class DesignatorCounts {
 public:
  void add(std::string_view ref) {
    if (!ref.empty()) ++counts_[ref];
  }
  // Gives one finding for each repeated designator, however often it occurs, in the order of the
  // map's keys.
  void report_duplicates(std::string_view place, CheckFindings& findings) const {
    for (const auto& [ref, count] : counts_) {
      if (count > 1) {
        findings.push_back(
            {std::string(ref), fill("Designator {} occurs {} times on the {}.", {ref, std::to_string(count), place})});
      }
    }
  }

 private:
  // The keys only view the text given to `add`, so the board or sheet parts must outlive this
  // object.
  std::map<std::string_view, int> counts_;
};

/// Every part instance once, without those drawn as several symbols, which all
/// bear its designator.
DesignatorCounts count_sheet_designators(const Json::Array& sheet_parts) {
  // Collected in a pass of its own, since the record with a `partCount` above 1 may come after
  // others of the same designator. One such record takes the designator out of the count
  // altogether.
  std::set<std::string_view> several_symbols;
  for (const Json& part : sheet_parts) {
    if (part["partCount"].as_int() > 1) several_symbols.insert(part["designator"].as_text());
  }
  DesignatorCounts counts;
  std::set<std::pair<std::string_view, std::string>> seen;
  for (const Json& part : sheet_parts) {
    const std::string_view ref = part["designator"].as_text();
    // The same record listed twice counts once. R1 with two different ids is two parts, and gives
    // a count of 2.
    const bool is_new = seen.emplace(ref, part["uniqueId"].as_text() + json_text(part["partId"])).second;
    if (is_new && !several_symbols.contains(ref)) counts.add(ref);
  }
  return counts;
}

// Judges the centre of each pad, not its copper: a pad that merely reaches over the edge isn't
// counted.
int pads_outside(const ReviewData& data, const Component& component) {
  return static_cast<int>(std::ranges::count_if(
      data.pads[component.ref], [&](const Pad* pad) { return !is_within_outline(pad->at, data.board.outline); }));
}

// Measures the distance to the nearest grid line. On a 0.127 mm grid, 1.30 is 10.236 steps; the
// 0.236 left over is 0.03 mm, above the tolerance, so it is off. 1.27 is 10 steps and on the grid.
// `grid` must be above zero.
bool is_off_grid(double value, double grid) {
  const double steps = value / grid;
  return std::abs(steps - std::round(steps)) * grid > kGridToleranceMm;
}

}  // namespace

// The whole value has to match once trimmed, so " TBD " is a placeholder but "TBD 10k" is not.
bool is_placeholder(std::string_view value) { return is_one_of(lower(trim(value)), kPlaceholders); }

CheckFindings placeholder_values(const ReviewData& data) {
  CheckFindings findings;
  for (const Component* component : data.placed) {
    // The comment counts only where there is no `value` member at all. An empty `value` still
    // wins, and isn't a placeholder.
    const std::string& value = component->text(component->json->contains("value") ? "value" : "comment");
    if (!is_placeholder(value)) continue;
    const std::string& ref = data.board.ref(*component);
    findings.push_back(
        {ref, fill("{} has the placeholder value {}: it will reach the BOM as is.", {ref, trim(value)})});
  }
  return findings;
}

CheckFindings single_pin_nets(const ReviewData& data) {
  // A set, so that the findings come sorted by net name and a name occurs once.
  std::set<std::string> single;
  for (const std::vector<const Pad*>& pads : pads_by_net(data.board))
    if (pads.size() == 1) single.insert(data.board.net(*pads.front()));
  CheckFindings findings;
  for (const std::string& net : single) {
    findings.push_back({net, fill("Net {} has a single pad: it connects to nothing.", {net})});
  }
  return findings;
}

CheckFindings off_grid_components(const ReviewData& data) {
  CheckFindings findings;
  for (const Component* component : data.placed) {
    const auto [x, y] = component->at;
    // One axis off the grid is enough. The part's own position is tested, not those of its pads.
    if (!is_off_grid(x, data.grid_mm) && !is_off_grid(y, data.grid_mm)) continue;
    const std::string& ref = data.board.ref(*component);
    findings.push_back({ref, fill("{} sits at ({}, {}) mm, off the {} mm grid.",
                                  {ref, plain_number_text(x), plain_number_text(y), plain_number_text(data.grid_mm)})});
  }
  return findings;
}

CheckFindings duplicate_designators(const ReviewData& data) {
  CheckFindings findings;
  DesignatorCounts on_board;
  // Walks all components rather than `placed`, so a part without pads can also be a duplicate.
  for (const Component& component : data.board.components) on_board.add(data.board.ref(component));
  on_board.report_duplicates("board", findings);
  // Sheet parts are optional here, which is why the table doesn't skip this rule without them. A
  // designator repeated in both places gives two findings.
  if (data.sheet_parts) count_sheet_designators(*data.sheet_parts).report_duplicates("sheets", findings);
  return findings;
}

CheckFindings components_outside_board_outline(const ReviewData& data) {
  CheckFindings findings;
  for (const Component* component : data.placed) {
    const int outside = pads_outside(data, *component);
    if (outside == 0) continue;
    const std::string& ref = data.board.ref(*component);
    findings.push_back({ref, fill("{} has {} of {} pad(s) outside the board outline.",
                                  {ref, std::to_string(outside), std::to_string(data.pads[component->ref].size())})});
  }
  return findings;
}

CheckFindings components_near_board_edge(const ReviewData& data) {
  CheckFindings findings;
  for (const Component* component : data.placed) {
    // Left to `components_outside_board_outline`, so that a part isn't reported by both rules.
    if (pads_outside(data, *component) > 0) continue;
    double nearest = kFarAway;
    for (const Pad* pad : data.pads[component->ref])
      nearest = min_number(nearest, ring_distance(pad->at, data.board.outline));
    // A pad exactly at the limit passes: with 0.5 mm, 0.499 is reported and 0.5 is not. In this
    // negated form a distance or limit that is not a number reports nothing.
    if (!(nearest < data.edge_mm)) continue;
    const std::string& ref = data.board.ref(*component);
    findings.push_back({ref, fill("{} has a pad centre {} mm from the board edge (under {} mm).",
                                  {ref, fixed_text(nearest, 3), plain_number_text(data.edge_mm)})});
  }
  return findings;
}

CheckFindings components_without_footprint(const ReviewData& data) {
  CheckFindings findings;
  for (const Component* component : data.placed) {
    // A name of nothing but blanks counts as none.
    if (!trim(component->text("pattern")).empty()) continue;
    const std::string& ref = data.board.ref(*component);
    findings.push_back({ref, fill("{} has no footprint pattern name: it cannot be matched back to a library.", {ref})});
  }
  return findings;
}

}  // namespace eda
