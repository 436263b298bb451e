/*
 * Turns a fab's capability record into the flat limit names that the board check compares, and
 * describes the record for the answer. One table maps each limit to its place in the record; both
 * the limits and their conditions are read through it, so that a value and its condition come from
 * the same row. The summary adds the source, the notes and two comparisons with the board's stack:
 * layer count and copper weight.
 */
#include "eda-checks/fabrication/fab_record.h"

#include <re2/re2.h>

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

constexpr double kOunceUm = 35;  // copper of one ounce
// Lies below 2 so that slightly thin 2 oz copper counts as heavy: 62 um gives 1.77, while 1.5 oz
// stays under it.
constexpr double kHeavyOunces = 1.75;

// `limit` is the name in the answer, and record[member][value] is where its number stands:
// minViaDrill is read from minVia, drillMm.
struct RecordLimit {
  const char* limit;
  const char* member;
  const char* value;
};

// In the order of the answer. Of two rows for one limit the first with a number counts.
constexpr RecordLimit kRecordLimits[] = {
    {"minTrack", "minTraceWidth", "mm"},           {"minClearance", "minCopperClearance", "mm"},
    {"minClearance", "minSpacing", "mm"},          {"minViaDrill", "minVia", "drillMm"},
    {"minViaDiameter", "minVia", "padMm"},         {"minPadHole", "minDrill", "mm"},
    {"minPadAnnularRing", "annularRing", "viaMm"}, {"minEdgeClearance", "copperToBoardEdge", "mm"},
    {"minHoleToHoleVia", "holeToHole", "mm"},      {"minSilkLine", "silkLineWidth", "mm"},
};

/// The `condition` of each value that has one.
Json record_conditions(const Json& record) {
  Json conditions = Json::object();
  for (const auto& [name, value] : record.members()) {
    if (const Json* condition = value.find("condition")) conditions.set(name, *condition);
  }
  return conditions;
}

double copper_ounces(const Json& args, const Json& stack) {
  // A stack without a copper thickness counts as 1 oz. 70 um gives 2 oz, unless the copperOz
  // argument says otherwise.
  const double outer_um = stack["layers"][0]["copperUm"].as_double(kOunceUm);
  return number_arg(args, "copperOz", outer_um / kOunceUm);
}

}  // namespace

Json fab_record_limits(const Json& record) {
  Json limits = Json::object();
  for (const RecordLimit& row : kRecordLimits) {
    const Json& value = record[row.member][row.value];
    if (value.is_number() && !limits.contains(row.limit)) limits.set(row.limit, value);
  }
  const Json& size = record["maxBoardSize"];
  // The size is taken only with both sides, since one alone would leave the other unbounded.
  if (size["xMm"].is_number() && size["yMm"].is_number()) {
    limits.set("maxBoardMm", Json::array({size["xMm"], size["yMm"]}));
  }
  if (record["layerCount"].is_integer()) limits.set("maxLayers", record["layerCount"]);
  return limits;
}

Json limit_condition(const Json& record, std::string_view limit) {
  // Must choose the row as fab_record_limits does. If minCopperClearance has no number,
  // minClearance came from minSpacing, and so must its condition.
  const auto* row = std::ranges::find_if(kRecordLimits, [&](const RecordLimit& one) {
    return one.limit == limit && record[one.member][one.value].is_number();
  });
  // Limits outside the table, such as maxLayers and maxBoardMm, have no condition.
  return row == std::end(kRecordLimits) ? Json() : record[row->member]["condition"];
}

bool makes_through_vias_only(const Json& record) {
  // Each bracket is a stack that is drilled by itself: (1*2+15*16), but ((1*2)+(15*16)) and [2:1+(2*15)+16:15].
  static const RE2 one_stack(R"(\s*\(\s*\d+(?:\s*[*+]\s*\d+)*\s*\)\s*)");
  // The match has to cover the whole text: a partial one would find (1*2) within ((1*2)+(15*16))
  // and take that for a single stack.
  return RE2::FullMatch(record["layerSetup"]["value"].as_text(), one_stack);
}

Json fab_summary(const Json& record, const Json& args, const Json& stack) {
  const Json& source = record["sources"][0];
  const Json &made_for = record["layerCount"], &on_board = stack["copperLayers"];
  const double ounces = copper_ounces(args, stack);
  Json summary = Json::object(
      {{"name", record["vendor"].is_text() ? record["vendor"].as_text() : text_arg(args, "vendor", "the fab")},
       {"process", record["process"]},
       {"layers", made_for},
       {"source", source["url"]},
       {"read", source["dateRead"]},
       {"conditions", record_conditions(record)},
       {"notes", record["notes"]}});
  if (made_for.is_integer() && on_board.is_integer() && made_for != on_board) {
    const std::string count = json_text(on_board);
    summary.set("mismatch", fill("the record is for {} layers; the board has {}: pass the {}-layer record",
                                 {json_text(made_for), count, count}));
  }
  summary.set("copperOz", round_to(ounces, 3));
  // Compares the unrounded weight, so 1.7499 is shown as 1.75 but gets no note. engine_fab_check
  // raises its heavy copper warning by the presence of copperNote.
  if (ounces >= kHeavyOunces) {
    summary.set("copperNote",
                "the board's outer copper is heavier than the record's 1 oz condition: its notes give the wider track "
                "and gap limits for heavier copper; pass them as limits");
  }
  return summary;
}

}  // namespace eda
