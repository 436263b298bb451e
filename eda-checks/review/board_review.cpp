// The board review: a table of rules over one read of the board, and what stopped
// those that could not run.

#include <algorithm>
#include <array>

#include "core/base/arguments.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"
#include "eda-checks/review/board_rules.h"
#include "eda-checks/review/repeated_findings.h"

namespace eda {
namespace {

// What stops a rule, or nothing.
using Reason = std::string_view;

// An empty reason lets the rule run, so rows with this function are not held back for lack of
// input.
Reason none(const ReviewData&) { return {}; }
Reason without_grid(const ReviewData& data) {
  // Also keeps zero and negative grids from `off_grid_components`, which divides by the grid.
  return data.grid_mm > 0 ? "" : "no placement grid: pass gridMm (a 5 mil grid is 0.127)";
}
Reason without_outline(const ReviewData& data) {
  // Fewer than three points enclose no area, so neither inside nor distance to the edge could be
  // judged.
  return data.board.outline.size() < 3 ? "the board has no outline" : "";
}
// Only a null pointer counts as missing: an empty list of sheet parts still lets these rules run.
Reason without_sheet_parts(const ReviewData& data) { return data.sheet_parts ? "" : "no sheet parts: pass sheetParts"; }
Reason without_rules(const ReviewData& data) {
  // Here an empty list does stop the rules. Otherwise `missing_critical_rules` would report the
  // critical kinds as absent when the caller merely passed no rules.
  return data.design_rules.empty() ? "no rules: pass read_rules as rules" : "";
}

struct ReviewRule {
  std::string_view id;
  // Used where a finding brings no severity of its own.
  Severity severity;
  std::string_view subject;  // the member that names what a finding is about
  // Asked before `find`, so `find` may rely on whatever this has checked.
  Reason (*skip_reason)(const ReviewData&);
  CheckFindings (*find)(const ReviewData&);
};

// The order of the rows is the order in which the rules run and in which `checks` lists them.
// Findings are sorted afterwards, so moving a row doesn't move them.
constexpr ReviewRule kRules[] = {
    {"placeholder_values", Severity::error, "designator", none, placeholder_values},
    {"single_pin_nets", Severity::warning, "net", none, single_pin_nets},
    {"off_grid_components", Severity::info, "designator", without_grid, off_grid_components},
    {"duplicate_designators", Severity::error, "designator", none, duplicate_designators},
    {"components_outside_board_outline", Severity::error, "designator", without_outline,
     components_outside_board_outline},
    {"components_near_board_edge", Severity::warning, "designator", without_outline, components_near_board_edge},
    {"vendor_part_numbers", Severity::warning, "designator", without_sheet_parts, vendor_part_numbers},
    {"missing_datasheets", Severity::info, "designator", without_sheet_parts, missing_datasheets},
    {"schematic_placeholder_values", Severity::error, "designator", without_sheet_parts, schematic_placeholder_values},
    {"disabled_design_rules", Severity::warning, "rule", without_rules, disabled_design_rules},
    {"missing_critical_rules", Severity::error, "rule", without_rules, missing_critical_rules},
    {"duplicate_rule_priority", Severity::info, "rule", without_rules, duplicate_rule_priority},
    {"components_without_footprint", Severity::warning, "designator", none, components_without_footprint},
};

Json not_judged() {
  return Json::object({
      {"unused_mechanical_layers", "the board model carries no mechanical layers"},
      {"unrouted_connections", "needs the ratsnest: routing_drc or the tool's DRC"},
      {"silkscreen_over_pad", "silk_designators reports labels on pads (onPadsBefore)"},
      {"missing_decoupling", "schematic_review checks each IC supply for a capacitor to ground"},
  });
}

// The promise that errors come first rests on the sort in `engine_review_board`.
constexpr std::string_view kHint =
    "Findings are errors first. skipped names the checks a missing companion stopped (pass sheetParts and rules for "
    "all of them); notImplemented names what this review does not judge, so silence there is not a clean board. "
    "summary has the findings in short: what holds for many is one line with their count, and of whom.";

// The result refers to `board` and points at its components, so the board must outlive it and its
// components must not move.
ReviewData read_review_data(const BoardModel& board, const CheckInput& input) {
  const Json& args = input.args();
  ReviewData data{.board = board,
                  .placed = {},
                  .pads = pads_by_ref(board),
                  .sheet_parts = engine_sheet_parts(input),
                  .design_rules = engine_rules(input),
                  .always_checked = texts_arg(args, "alwaysChecked"),
                  .grid_mm = number_arg(args, "gridMm"),
                  .edge_mm = number_arg(args, "edgeMm", 0.5)};
  // Filled only now because it needs the finished `pads`. Rules that walk `placed` therefore never
  // see a part without pads.
  for (const Component& component : board.components)
    if (!data.pads[component.ref].empty()) data.placed.push_back(&component);
  return data;
}

/// Those that the caller asks for; nothing when he wants all.
std::optional<std::vector<std::string>> wanted_rules(const Json& args) {
  std::vector<std::string> all;
  for (const ReviewRule& rule : kRules) all.emplace_back(rule.id);
  std::vector<std::string> wanted = known_names(args, "checks", [&](const auto& id) { return is_one_of(id, all); });
  // With such a filter no rule would run, and the empty list of findings could pass for a good
  // board. The error lists the valid ids instead.
  if (names_only_unknown(args, "checks", wanted))
    throw BadArgument("checks", fill("names none of the rules, which are {}", {join(all, ", ")}));
  // Anything but an array means no filter, so all rules are considered. An array that gets this
  // far is a filter even when it holds no names.
  return args["checks"].is_array() ? std::optional(wanted) : std::nullopt;
}

struct Found {
  // Points into `kRules`, which lives as long as the program, so sorting and moving the entries
  // doesn't disturb it.
  const ReviewRule* rule;
  Severity severity;
  CheckFinding finding;
};

Json finding_json(const Found& found) {
  const CheckFinding& finding = found.finding;
  Json json = Json::object(
      {{"check", found.rule->id}, {"severity", severity_text(found.severity)}, {"message", finding.message}});
  // The member's name comes from the table: a lone pad's net appears under "net", a misplaced part
  // under "designator".
  if (!finding.subject.empty()) json.set(found.rule->subject, finding.subject);
  if (!finding.missing.is_null()) json.set("missing", finding.missing);
  return json;
}

}  // namespace

Json engine_review_board(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const ReviewData data = read_review_data(board, input);
  const auto wanted = wanted_rules(input.args());

  std::vector<Found> all;
  Json checks = Json::array(), skipped = Json::object();
  for (const ReviewRule& rule : kRules) {
    // A rule that wasn't asked for appears neither in `checks` nor in `skipped`.
    if (wanted && !is_one_of(rule.id, *wanted)) continue;
    if (const Reason reason = rule.skip_reason(data); !reason.empty()) {
      skipped.set(rule.id, reason);
      continue;
    }
    // Listed before its findings are known, so a rule that ran and found nothing can be told from
    // one that didn't run.
    checks.push_back(rule.id);
    for (CheckFinding& finding : rule.find(data)) {
      // For example, `disabled_design_rules` is a warning in the table but marks a disabled width
      // rule as an error. This must be read before the finding is moved.
      const Severity severity = finding.severity.value_or(rule.severity);
      all.push_back({&rule, severity, std::move(finding)});
    }
  }
  // By severity, then by id in alphabetical order. The sort is stable, so the findings of one rule
  // that share a severity keep the order in which the rule gave them.
  std::ranges::stable_sort(all, {}, [](const Found& found) { return std::pair(found.severity, found.rule->id); });

  Json findings = Json::array();
  // Indexed by the value of `Severity`: error 0, warning 1, info 2. Another severity would need
  // another slot here, or the increment below would write past the end.
  std::array<int, 3> counts{};
  for (const Found& found : all) {
    findings.push_back(finding_json(found));
    ++counts[static_cast<std::size_t>(found.severity)];
  }
  // `success` tells that the review ran, not that the board passed: it is true even when there are
  // errors.
  return Json::object({{"success", true},
                       {"findings", findings},
                       {"counts", Json::object({{"error", counts[0]}, {"warning", counts[1]}, {"info", counts[2]}})},
                       {"checks", checks},
                       {"skipped", skipped},
                       {"notImplemented", not_judged()},
                       {"summary", without_repeats(findings)},
                       {"_hint", kHint}});
}

}  // namespace eda
