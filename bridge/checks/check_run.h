// One run of a check on the open board, as its steps hand it on: first they gather
// what the engine reads (check_companions.cpp, report_file.cpp), then they make
// an answer of what it says (check_plans.cpp, report_file.cpp).
#pragma once

#include <string>
#include <string_view>

#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "core/base/json.h"

class HandlerContext;

struct CheckRun {
  HandlerContext& context;
  std::string_view check;
  Json args;  // the caller's, with the design's documentId: by now the name that he gave may fit another one, too
  const DesignLook& look;
  Json input;  // the engine's: args, board and its companions
};

/// The engine's input: all that the look tells, and what the caller has read himself.
Json engine_input(const DesignLook& look, const Json& args);

// What a check needs beside that. A step that can't add it throws Refusal, which ends the run.
using GatherStep = void (*)(CheckRun& run);

void require_schematic(CheckRun& run);
/// The same for checks that tell what they leave out: there may be none, but not one that can't be read.
void accept_no_schematic(CheckRun& run);
/// Of the vendor that the caller names, if he does.
void add_fab_record(CheckRun& run);
/// The vendor's limits for the board's number of copper layers and the caller's `process`, unless he has passed a
/// record.
void add_limits_of(std::string_view vendor, CheckRun& run);
/// The parts that have no number to order them by.
void add_missing_part_numbers(CheckRun& run);
/// Whose lines are the different parts.
void add_bill(CheckRun& run);
/// The parts' 3D bodies, where Fusion gives them.
void add_bodies(CheckRun& run);
/// The same for checks that can't do without.
void require_bodies(CheckRun& run);
void add_report_companions(CheckRun& run);

/// For what a check can do without.
template <typename Step>
void where_possible(const Step& step) {
  try {
    step();
  } catch (const Refusal&) {  // the check tells what it didn't have
  }
}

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
