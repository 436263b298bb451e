// What the checks read beside the board: fabricators' limits, bodies, the bill of
// materials, the schematic.

#include <algorithm>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bridge/checks/check_run.h"
#include "bridge/checks/fab_records.h"
#include "bridge/common/design_parts.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/board_bodies.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/board_faults.h"

namespace {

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

}  // namespace

Json engine_input(const DesignLook& look, const Json& args) {
  Json input = Json::object();
  for (const std::string_view member : {"board", "stack", "pours", "rules", "silk"})
    input.set(member, look.board[member]);
  if (look.schematic["success"].is_true()) {
    input.set("sheetParts", components_to_bom_rows(look.schematic));
    turn_upright(input.set("sheetDrawing", look.schematic["sheetDrawing"]));
    input.set("netlist", Json::object({{"nets", look.schematic["nets"]}}));
  }
  for (const std::string_view own : {"fab", "prices"})
    if (object_arg(args, own).is_object()) input.set(own, args[own]);
  // Fusion's rule check finds these whatever the rules say.
  Json& engine_args = input.set("args", args);
  if (args["alwaysChecked"].is_null()) engine_args.set("alwaysChecked", Json::array({"short circuit"}));
  // The engine would take a text for no list, and so for all parts or nets.
  for (const std::string_view list : {"caps", "nets", "parts", "refs"})
    if (args[list].is_text()) engine_args.set(list, names_arg(args, list, ","));
  return input;
}

void require_schematic(CheckRun& run) {
  if (!run.look.schematic["success"].is_true()) throw Refusal{run.look.schematic};
}

void accept_no_schematic(CheckRun& run) {
  if (run.look.schematic["errorCode"] != Json("no_schematic")) require_schematic(run);
}

void add_limits_of(std::string_view vendor, CheckRun& run) {
  if (run.input.contains("fab")) return;
  const std::int64_t copper_layers = run.input["stack"]["copperLayers"].as_int(2);
  FabRecord found = fab_record_fetch(run.context, vendor, copper_layers, arg_str(run.args, "process"));
  if (!found.problem.empty())
    refuse("no_fab_record", found.problem,
           "Name a vendor zurn/pcb-design-rules has (jlcpcb, pcbway, oshpark ...), or pass the record as fab, or "
           "limits:{...} in mm.");
  // Whether the fab drills vias that end within the board stands in its rules.
  if (found.record["layerCount"] == Json(copper_layers) &&
      std::ranges::any_of(run.input["board"]["vias"].items(), ends_within_board))
    found.record.set("layerSetup", fab_layer_setup(run.context, vendor, found.record));
  run.input.set("fab", std::move(found.record));
}

void add_fab_record(CheckRun& run) {
  if (const std::optional<std::string> vendor = arg_str(run.args, "vendor")) add_limits_of(*vendor, run);
}

void add_missing_part_numbers(CheckRun& run) {
  if (!run.args["lcscMissing"].is_null()) return;
  Json& args = run.input.member("args");
  const Json bill = board_bill(run.look);
  if (!bill["lines"].is_array()) {
    args.set("billProblem", bill["error"]);
    return;
  }
  args.set("billFaults", eda::bill_faults(bill));
  Json& missing = args.set("lcscMissing", Json::array());
  std::set<std::string> not_placed;  // what is soldered by hand isn't bought by the fab
  for (const Json& part : run.look.board["board"]["components"].items())
    if (part["placed"].is_false()) not_placed.insert(part["ref"].as_text());
  for (const Json& line : bill["lines"].items()) {
    if (line["purchase"].is_false() || !trim(line["lcsc"].as_text()).empty()) continue;
    Json designators = line["designators"];
    std::erase_if(designators.mutable_items(),
                  [&](const Json& designator) { return not_placed.contains(designator.as_text()); });
    if (designators.empty()) continue;
    missing.push_back(Json::object(
        {{"designators", designators}, {"value", line["value"]}, {"package", line["package"]}, {"mpn", line["mpn"]}}));
  }
}

void add_bill(CheckRun& run) { run.input.set("bill", board_bill(run.look)); }

void add_bodies(CheckRun& run) {
  where_possible([&] { require_bodies(run); });
}

void require_bodies(CheckRun& run) {
  Json bodies = read_bodies(run.context, run.look);
  if (!bodies["success"].is_true()) throw Refusal{std::move(bodies)};
  run.input.set("bodies", std::move(bodies));
}
