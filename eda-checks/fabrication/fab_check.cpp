// fab_check: whether a fab can make the board, by its own stated limits.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/checks.h"
#include "eda-checks/fabrication/board_faults.h"
#include "eda-checks/fabrication/board_features.h"
#include "eda-checks/fabrication/fab_record.h"

namespace eda {
namespace {

// Keeps a feature that sits exactly on its limit from being reported because of floating-point
// rounding.
constexpr double kTolerance = 1e-9;  // mm

constexpr const char* kMeasuredHint =
    "Measured only. Pass a fab's record from zurn/pcb-design-rules as fab, or limits:{minTrack, minClearance, "
    "minViaDrill, minViaDiameter, minViaAnnularRing, minPadHole, minPadAnnularRing, minSmdPad, minEdgeClearance, "
    "minHoleToHoleVia, minHoleToHolePad, maxDrill, minSilkLine, minSilkText, maxLayers, minBoardMm:[w,h], "
    "maxBoardMm:[w,h]} in mm, to check them.";
constexpr const char* kCheckedHint =
    "outsideLimits names each feature below the fab's limit, where it is, and the page the limit came from. notChecked "
    "lists limits the input gave nothing to measure against (pass rules, stack or silk). Read fab.notes: costlier "
    "options and recommended sizes are there. Fix the board (set_track_width, add_rule, a footprint change) or choose "
    "the fab's advanced service; then run run_drc.";

// The record holds for 1 oz. Who passes the limits for more has looked them up.
constexpr FaultKind kHeavyCopper{
    "heavy_copper", Severity::warning,
    "The outer copper is {} oz: heavier copper needs wider tracks and gaps than those that were checked",
    "Check again with the fab's limits for it, in mm: limits {minTrack, minClearance}."};

// Pairs a key of the limits with the key of the measurement it is held against. A feature may fall
// short of the limit by `tolerance` mm before it counts as outside.
struct LeastLimit {
  const char* limit;
  const char* measured;
  double tolerance = kTolerance;
};

// With the wider tolerance for minEdgeClearance, a limit of 0.3 lets a measured 0.291 pass and
// reports 0.289.
constexpr LeastLimit kLeastLimits[] = {
    {"minTrack", "track"},
    {"minViaDrill", "viaDrill"},
    {"minViaDiameter", "viaDiameter"},
    {"minViaAnnularRing", "viaAnnularRing"},
    {"minPadHole", "padHole"},
    {"minPadAnnularRing", "padAnnularRing"},
    {"minSmdPad", "smdPad"},
    {"minEdgeClearance", "edgeClearance", 0.01},  // round edges and copper are both measured along chords
    {"minHoleToHoleVia", "holeToHoleVia"},
    {"minHoleToHolePad", "holeToHolePad"},
    {"minSilkLine", "silkLine"},
    {"minSilkText", "silkText"},
};

/// Limits whose measurement needs a companion that the caller may not have passed.
constexpr LeastLimit kCompanionLimits[] = {
    {"minClearance", "clearanceRule"},
    {"minSilkText", "silkText"},
    {"minSilkLine", "silkLine"},
    {"maxLayers", "copperLayers"},
};

// ---- limits

Json finding(const char* limit, const Json& value, const Json& measured) {
  return Json::object({{"limit", limit}, {"limitMm", value}, {"boardMm", measured["mm"]}, {"at", measured["at"]}});
}

// Appends a finding for each feature smaller than its limit. A pair without a number on both sides
// is passed over silently here; engine_fab_check names the ones from kCompanionLimits in
// notChecked.
void check_least_limits(const Json& limits, const Json& measured, Json& outside) {
  for (const LeastLimit& row : kLeastLimits) {
    const Json &limit = limits[row.limit], &feature = measured[row.measured];
    if (!limit.is_number() || !feature["mm"].is_number()) continue;
    if (limit.as_double() > feature["mm"].as_double() + row.tolerance) {
      outside.push_back(finding(row.limit, limit, feature));
    }
  }
  // Clearance is compared apart from the table because the measurement is a rule's value with no
  // place on the board, so `at` has to be a text.
  const Json &clearance = limits["minClearance"], &rule = measured["clearanceRule"]["mm"];
  if (clearance.is_number() && rule.is_number() && clearance.as_double() > rule.as_double() + kTolerance) {
    outside.push_back(Json::object(
        {{"limit", "minClearance"}, {"limitMm", clearance}, {"boardMm", rule}, {"at", "the board's clearance rule"}}));
  }
}

/// The first of the vias that end within the board.
void check_via_ends(const Json& record, const BoardModel& board, Json& outside) {
  if (!makes_through_vias_only(record)) return;
  for (const Via& via : board.vias) {
    const Json& ends = (*via.json)["layers"];
    // A via that doesn't list exactly two layers is passed over. One from F.Cu to In1.Cu is
    // reported, with "F.Cu to In1.Cu" as `board`.
    if (ends.size() != 2 || (ends[0] == Json("F.Cu") && ends[1] == Json("B.Cu"))) continue;
    // This finding brings its own source, the layer setup, so add_sources leaves it as it is.
    outside.push_back(Json::object({{"limit", "vias"},
                                    {"limit_", "F.Cu to B.Cu"},
                                    {"board", fill("{} to {}", {ends[0].as_text(), ends[1].as_text()})},
                                    {"at", Json::object({{"net", via.text("net")}, {"at", point_pair(via.at)}})},
                                    {"source", Json::object({{"url", record["layerSetup"]["url"]}})}}));
    return;
  }
}

// Here the board must not exceed the limit, so the comparisons run the other way. Layer counts are
// whole numbers: they need no tolerance and go under `limit_` and `board` instead of the members
// in mm.
void check_most_limits(const Json& limits, const Json& measured, Json& outside) {
  const Json &layers = limits["maxLayers"], &on_board = measured["copperLayers"];
  if (layers.is_integer() && on_board.is_integer() && layers.as_int() < on_board.as_int()) {
    outside.push_back(Json::object({{"limit", "maxLayers"}, {"limit_", layers}, {"board", on_board}}));
  }
  const Json &drill = limits["maxDrill"], &largest = measured["largestDrill"];
  if (drill.is_number() && largest["mm"].is_number() && largest["mm"].as_double() > drill.as_double() + kTolerance) {
    outside.push_back(finding("maxDrill", drill, largest)).set("note", "larger holes are milled (routed) instead");
  }
}

// Comparing shorter with shorter and longer with longer makes the result independent of
// orientation: a 120 x 80 board fits a largest size of 100 x 150, since 80 <= 100 and 120 <= 150.
struct Sides {
  double x, y;

  double shorter() const { return std::min(x, y); }
  double longer() const { return std::max(x, y); }
};

/// `missing` stands for a side that is left out.
Sides read_sides(const Json& size, double missing) { return {size[0].as_double(missing), size[1].as_double(missing)}; }

/// The board may be turned.
void check_board_size(const Json& limits, const Json& measured, Json& outside) {
  const Json& size = measured["boardSize"]["mm"];
  if (size.is_null()) return;
  const Sides board = read_sides(size, 0);
  // A side left out becomes 0 in the least size and kFarAway in the most, so that it doesn't
  // constrain the board. A minBoardMm of [50, null] reads as 50 and 0: only the board's longer
  // side has to reach 50.
  const Sides least = read_sides(limits["minBoardMm"], 0), most = read_sides(limits["maxBoardMm"], kFarAway);
  const auto add = [&](const char* limit, const Sides& sides) {
    outside.push_back(
        Json::object({{"limit", limit}, {"limitMm", Json::array({sides.x, sides.y})}, {"boardMm", size}}));
  };
  if (least.shorter() > board.shorter() + kTolerance || least.longer() > board.longer() + kTolerance)
    add("minBoardMm", least);
  if (board.shorter() > most.shorter() || board.longer() > most.longer()) add("maxBoardMm", most);
}

// Has to know each name that the checks read. The three listed here are in neither table; a new
// limit outside the tables must be added, or engine_fab_check puts it in notChecked although it is
// compared.
bool is_compared(std::string_view name) {
  const auto is_it = [&](const LeastLimit& row) { return name == row.limit; };
  return is_one_of(name, {"minBoardMm", "maxBoardMm", "maxDrill"}) || std::ranges::any_of(kLeastLimits, is_it) ||
         std::ranges::any_of(kCompanionLimits, is_it);
}

/// The caller's own limits, in mm.
Json given_limits(const Json& args) {
  const Json& given = object_arg(args, "limits");
  const ArgumentPlace place("limits");
  Json limits = Json::object();
  for (const auto& [name, value] : given.members()) {
    // An unknown name isn't dropped at this point: with a number it goes on into the result, from
    // which engine_fab_check lists it in notChecked.
    if (!is_compared(name)) ignore_argument(name, value);
    if (name == "minBoardMm" || name == "maxBoardMm") {
      for (const Json& side : list_arg(given, name))  // null: that side is free
        if (!side.is_null() && !side.is_number()) throw BadArgument(name, value, "[width, height] in mm");
      limits.set(name, value);
    } else if (const auto limit = arg_number(given, name)) {
      // A value that is a number already is kept as passed, so an integer stays one for the
      // is_integer test of maxLayers. Otherwise the number that arg_number read takes its place.
      limits.set(name, value.is_number() ? value : Json(*limit));
    }
  }
  return limits;
}

/// Where each limit comes from that isn't the caller's own.
void add_sources(const Json& record, const Json& summary, const Json& given, Json& outside) {
  const Json source = Json::object({{"name", summary["name"]}, {"url", summary["source"]}, {"read", summary["read"]}});
  outside.for_each_value([&](Json& found) {
    const std::string& limit = found["limit"].as_text();
    // A limit the caller gave overrides the record's, so the record can't be named as its source,
    // even where it states the same limit.
    if (given.contains(limit) || found.contains("source")) return;
    if (const Json condition = limit_condition(record, limit); !condition.is_null()) found.set("condition", condition);
    found.set("source", source);
  });
}

Json names_of(const Json& limits) {
  Json names = Json::array();
  for (const auto& [name, value] : limits.members()) names.push_back(name);
  return names;
}

}  // namespace

// Measures the board, gathers the limits, and lets four checks append what breaks them to one
// array, `outside`. The order matters: companions must be in `measured` and the caller's limits
// merged before the checks run, and add_sources needs the finished findings. Without a record the
// caller's limits are still checked, but findings get no source and `fab` is null.
Json engine_fab_check(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json &record = input["fab"], &stack = engine_stack(input);

  Json measured = measure_board_features(board, engine_pours(input));
  if (const auto clearance = smallest_clearance_rule(engine_rules(input))) {
    measured.set("clearanceRule", Json::object({{"mm", *clearance}}));
  }
  if (stack["copperLayers"].is_integer()) measured.set("copperLayers", stack["copperLayers"]);

  const Json given = given_limits(input.args());
  Json limits = fab_record_limits(record);
  // The caller's limits win: with minTrack 0.1 in the record and 0.15 passed, 0.15 is checked.
  limits.merge(given);
  // Silk is measured only when a limit asks for it, and has to be in `measured` before
  // check_least_limits reads it.
  if (limits.contains("minSilkText") || limits.contains("minSilkLine")) {
    measure_silk(engine_companion(input, "silk"), measured);
  }

  Json outside = Json::array(), not_checked = Json::array();
  check_least_limits(limits, measured, outside);
  check_most_limits(limits, measured, outside);
  check_board_size(limits, measured, outside);
  check_via_ends(record, board, outside);
  // A limit whose companion wasn't there would otherwise look as if the board had met it.
  for (const LeastLimit& row : kCompanionLimits) {
    if (limits.contains(row.limit) && !measured.contains(row.measured)) not_checked.push_back(row.limit);
  }
  for (const auto& [name, value] : given.members())
    if (!is_compared(name)) not_checked.push_back(name);

  const Json summary = record.is_null() ? Json() : fab_summary(record, input.args(), stack);
  if (!summary.is_null()) add_sources(record, summary, given, outside);
  Json::Array faults = feature_faults(*board.json, measured);
  // The warning goes away only when the caller passes both minTrack and minClearance; with one of
  // them, the other would still be the record's value for 1 oz. Without a record there is no
  // copperNote, and so no warning.
  if (summary["copperNote"].is_text() && !(given.contains("minTrack") && given.contains("minClearance")))
    faults.push_back(board_fault(kHeavyCopper, {json_text(summary["copperOz"])}));
  // With nothing to compare, `fits` is null rather than true. Otherwise it depends on `outside`
  // alone, so it can be true while notChecked has names; read the two together.
  const bool has_limits = !limits.empty();
  return Json::object({{"success", true},
                       {"fab", summary},
                       {"measured", measured},
                       {"limitsChecked", names_of(limits)},
                       {"outsideLimits", outside},
                       {"notChecked", not_checked},
                       {"fits", has_limits ? Json(outside.empty()) : Json()},
                       {"costlierOrBelowRecommended", Json::array()},
                       {"limits", limits},
                       {"faults", std::move(faults)},
                       {"_hint", has_limits ? kCheckedHint : kMeasuredHint}});
}

}  // namespace eda
