// The checks that the engine answers, one function each. `engine.cpp` names them.
#pragma once

#include "core/base/json.h"
#include "eda-checks/base/check_input.h"

namespace eda {

// All of these share one signature, so a single table of function pointers can hold them. Keep it
// for a new check, and read whatever else the check needs from the input's arguments.
Json engine_assembly_check(const CheckInput& input);
Json engine_auto_classes(const CheckInput& input);
Json engine_board_report(const CheckInput& input);
Json engine_bom(const CheckInput& input);
Json engine_check_clearance(const CheckInput& input);
Json engine_check_orientation(const CheckInput& input);
// Here success tells only that the check ran. An uneven stack still answers success true, so read
// balanced, and read poursWithoutRegions before relying on it.
Json engine_copper_balance(const CheckInput& input);
Json engine_cross_check(const CheckInput& input);
// Wants nets as an object of net name to amps, with at least one net. The rise defaults to 10 and
// the plating to 25 um.
Json engine_current_capacity(const CheckInput& input);
Json engine_estimate_cost(const CheckInput& input);
Json engine_export_dxf(const CheckInput& input);
Json engine_export_gencad(const CheckInput& input);
Json engine_export_ipc2581(const CheckInput& input);
Json engine_fab_check(const CheckInput& input);
Json engine_find_space(const CheckInput& input);
Json engine_footprint_from_land_pattern(const CheckInput& input);
Json engine_generate_body(const CheckInput& input);
Json engine_height_check(const CheckInput& input);
// Solves for 50 ohm when neither z0 nor diff is given. Rules come back as a plan, and only when
// apply is passed.
Json engine_impedance(const CheckInput& input);
Json engine_import_svg(const CheckInput& input);
Json engine_length_tune(const CheckInput& input);
Json engine_lint_library(const CheckInput& input);
Json engine_net_lengths(const CheckInput& input);
Json engine_panelize(const CheckInput& input);
Json engine_pin_pad_check(const CheckInput& input);
Json engine_place_decoupling(const CheckInput& input);
Json engine_placement_check(const CheckInput& input);
Json engine_plan_fanout(const CheckInput& input);
Json engine_plan_route(const CheckInput& input);
Json engine_return_path(const CheckInput& input);
Json engine_review_board(const CheckInput& input);
Json engine_route_pair(const CheckInput& input);
Json engine_schematic_review(const CheckInput& input);
Json engine_silk_designators(const CheckInput& input);
Json engine_teardrops(const CheckInput& input);
Json engine_thermal_vias(const CheckInput& input);
Json engine_via_fence(const CheckInput& input);

}  // namespace eda
