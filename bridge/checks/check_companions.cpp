// What the checks read beside the board: fabricators' limits, bodies, the bill of
// materials, the schematic.

#include <algorithm>
#include <utility>
#include <vector>

#include "bridge/checks/check_run.h"
#include "bridge/packages3d/board_bodies.h"
#include "bridge/schematic/bom_rows.h"
#include "bridge/schematic/design_bill.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/board_faults.h"

namespace {

Json& engine_args(CheckRun& run) { return run.input.member("args"); }

/// The drawing of the sheets has its y downwards, as on a screen. What a check finds there is told as Fusion shows it,
/// with y upwards: so all places [x, y] and boxes [x1, y1, x2, y2] in the drawing are turned over.
void turn_upright(Json& drawing) {
  if (!drawing[0].is_number()) return drawing.for_each_value(turn_upright);
  std::vector<double> coordinates;
  for (const Json& coordinate : drawing.items()) coordinates.push_back(coordinate.as_double());
  for (std::size_t y = 1; y < coordinates.size(); y += 2) coordinates[y] = 0.0 - coordinates[y];  // never -0
  if (coordinates.size() == 4) std::swap(coordinates[1], coordinates[3]);  // a box begins with its lower corner
  drawing = coordinates;
}

bool ends_within_board(const Json& via) { return via["layers"] != Json::array({"F.Cu", "B.Cu"}); }

/// A board may have no schematic.
std::optional<Json> unless_missing(std::optional<Json> failure) {
  return failure && (*failure)["errorCode"] == Json("no_schematic") ? std::nullopt : failure;
}

}  // namespace

FabRecord fab_record_for(const CheckRun& run, std::string_view vendor) {
  const std::int64_t copper_layers = run.input["stack"]["copperLayers"].as_int(2);
  FabRecord found = fab_record_fetch(run.context, vendor, copper_layers, arg_str(run.args, "process"));
  // Whether the fab drills vias that end within the board stands in its rules.
  if (found.record["layerCount"] == Json(copper_layers) &&
      std::ranges::any_of(run.input["board"]["vias"].items(), ends_within_board))
    found.record.set("layerSetup", fab_layer_setup(run.context, vendor, found.record));
  return found;
}

std::optional<Json> add_fab_record(CheckRun& run) {
  if (object_arg(run.args, "fab").is_object()) {
    run.input.set("fab", run.args["fab"]);
    return {};
  }
  const std::optional<std::string> vendor = arg_str(run.args, "vendor");
  if (!vendor) return {};
  FabRecord found = fab_record_for(run, *vendor);
  if (!found.problem.empty())
    return failure("no_fab_record", found.problem,
                   "Name a vendor zurn/pcb-design-rules has (jlcpcb, pcbway, oshpark ...), or pass the record as fab, "
                   "or limits:{...} in mm.");
  run.input.set("fab", std::move(found.record));
  return {};
}

std::optional<Json> add_prices(CheckRun& run) {
  if (object_arg(run.args, "prices").is_object()) run.input.set("prices", run.args["prices"]);
  return {};
}

std::optional<Json> add_missing_part_numbers(CheckRun& run) {
  if (!run.args["lcscMissing"].is_null()) return {};
  const Json bill = board_bill(run.look);
  if (!bill["lines"].is_array()) {
    engine_args(run).set("billProblem", bill["error"]);
    return {};
  }
  engine_args(run).set("billFaults", eda::bill_faults(bill));
  Json& missing = engine_args(run).set("lcscMissing", Json::array());
  for (const Json& line : bill["lines"].items()) {
    if (line["purchase"].is_false() || !trim(line["lcsc"].as_text()).empty()) continue;
    missing.push_back(Json::object({{"designators", line["designators"]},
                                    {"value", line["value"]},
                                    {"package", line["package"]},
                                    {"mpn", line["mpn"]}}));
  }
  return {};
}

std::optional<Json> add_always_checked(CheckRun& run) {
  if (run.args["alwaysChecked"].is_null()) engine_args(run).set("alwaysChecked", Json::array({"short circuit"}));
  return {};
}

std::optional<Json> add_sheet_parts(CheckRun& run) {
  if (run.look.schematic["success"].is_false()) return run.look.schematic;
  run.input.set("sheetParts", components_to_bom_rows(run.look.schematic));
  return {};
}

std::optional<Json> add_schematic(CheckRun& run) {
  if (std::optional<Json> failure = add_sheet_parts(run)) return failure;
  turn_upright(run.input.set("sheetDrawing", run.look.schematic["sheetDrawing"]));
  run.input.set("netlist", Json::object({{"nets", run.look.schematic["nets"]}}));
  return {};
}

std::optional<Json> add_sheet_parts_if_any(CheckRun& run) { return unless_missing(add_sheet_parts(run)); }

std::optional<Json> add_schematic_if_any(CheckRun& run) { return unless_missing(add_schematic(run)); }

std::optional<Json> add_bodies(CheckRun& run) {
  require_bodies(run);
  return {};
}

std::optional<Json> require_bodies(CheckRun& run) {
  Json bodies = read_bodies(run.context, run.look);
  if (!bodies["success"].is_true()) return bodies;
  run.input.set("bodies", std::move(bodies));
  return {};
}
