// One run of a check on the open board, as its steps hand it on: first they gather
// what the engine reads (check_companions.cpp, report_file.cpp), then they make
// an answer of what it says (check_plans.cpp, report_file.cpp).
#pragma once

#include <optional>
#include <string_view>

#include "bridge/checks/fab_records.h"
#include "bridge/common/design_look.h"
#include "core/base/json.h"

class HandlerContext;

struct CheckRun {
  HandlerContext& context;
  std::string_view check;
  const Json& args;  // the caller's
  const DesignLook& look;
  Json input;  // the engine's: args, board and its companions
};

/// The vendor's limits for the board's number of copper layers and the caller's `process`.
FabRecord fab_record_for(const CheckRun& run, std::string_view vendor);

// What a check needs beside the board. An answer ends the run.
using GatherStep = std::optional<Json> (*)(CheckRun& run);

std::optional<Json> add_fab_record(CheckRun& run);
std::optional<Json> add_prices(CheckRun& run);
/// The parts that have no number to order them by.
std::optional<Json> add_missing_part_numbers(CheckRun& run);
std::optional<Json> add_always_checked(CheckRun& run);
std::optional<Json> add_sheet_parts(CheckRun& run);
std::optional<Json> add_schematic(CheckRun& run);
/// The same for checks that tell what they leave out.
std::optional<Json> add_sheet_parts_if_any(CheckRun& run);
std::optional<Json> add_schematic_if_any(CheckRun& run);
/// The parts' 3D bodies, where Fusion gives them.
std::optional<Json> add_bodies(CheckRun& run);
/// The same for checks that can't do without.
std::optional<Json> require_bodies(CheckRun& run);
std::optional<Json> add_report_companions(CheckRun& run);
/// With the schematic, when a step before has read one.
std::optional<Json> add_comparison(CheckRun& run);

// What becomes of the engine's result.
using FinishStep = Json (*)(CheckRun& run, Json result);

/// Makes every plan in the result ready to be posted as it stands: for this board, and under the verb's full name.
void address_plans(const CheckRun& run, Json& result);

Json hand_on_plan(CheckRun& run, Json result);
Json compare_with_sheets(CheckRun& run, Json result);
/// Says when what was reviewed isn't what the other half of the design means.
Json add_out_of_step(CheckRun& run, Json result);
/// The same for what is mended on the sheets.
Json hand_on_sheet_findings(CheckRun& run, Json result);
Json place_vias(CheckRun& run, Json result);
Json draw_teardrops(CheckRun& run, Json result);
Json move_designators(CheckRun& run, Json result);
Json write_net_classes(CheckRun& run, Json result);
Json write_report(CheckRun& run, Json result);
