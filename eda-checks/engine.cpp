/*
 * Finds a check by its exact name in two tables of function pointers, runs it, and turns the
 * exceptions with which it may stop into answer objects. The outer entry wraps the raw JSON and
 * the time in a CheckInput and hands over to the inner one, which a check can call with the input
 * it already holds. The same tables supply the names listed in the answer to an unknown one.
 */
#include "eda-checks/engine.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <span>
#include <vector>

#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

struct EngineName {
  std::string_view name;
  Json (*run)(const CheckInput&);
};

// A check can be called only through its row here. The search is linear, so the order of rows
// matters just for the list of names in the "not_supported" answer.
constexpr EngineName kChecks[] = {
    {"assembly_check", engine_assembly_check},
    {"auto_classes", engine_auto_classes},
    {"board_report", engine_board_report},
    {"bom", engine_bom},
    {"check_clearance", engine_check_clearance},
    {"check_orientation", engine_check_orientation},
    {"copper_balance", engine_copper_balance},
    {"cross_check", engine_cross_check},
    {"current_capacity", engine_current_capacity},
    {"estimate_cost", engine_estimate_cost},
    {"fab_check", engine_fab_check},
    {"find_space", engine_find_space},
    {"footprint_from_land_pattern", engine_footprint_from_land_pattern},
    {"height_check", engine_height_check},
    {"impedance", engine_impedance},
    {"length_tune", engine_length_tune},
    {"lint_library", engine_lint_library},
    {"net_lengths", engine_net_lengths},
    {"panelize", engine_panelize},
    {"pin_pad_check", engine_pin_pad_check},
    {"place_decoupling", engine_place_decoupling},
    {"placement_check", engine_placement_check},
    {"plan_fanout", engine_plan_fanout},
    {"plan_route", engine_plan_route},
    {"return_path", engine_return_path},
    {"review_board", engine_review_board},
    {"route_pair", engine_route_pair},
    {"schematic_review", engine_schematic_review},
    {"silk_designators", engine_silk_designators},
    {"teardrops", engine_teardrops},
    {"thermal_vias", engine_thermal_vias},
    {"via_fence", engine_via_fence},
};

// Searched before kChecks: a name that stood in both tables would run the function given here.
constexpr EngineName kWriters[] = {
    {"export_dxf", engine_export_dxf},         {"export_gencad", engine_export_gencad},
    {"export_ipc2581", engine_export_ipc2581}, {"generate_body", engine_generate_body},
    {"import_svg", engine_import_svg},
};

std::string names_of(std::span<const EngineName> rows) {
  std::vector<std::string> names;
  for (const EngineName& row : rows) names.emplace_back(row.name);
  return join(names, ", ");
}

Json not_supported(std::string_view name) {
  return engine_fail("not_supported", fill("{} is not a verb this engine answers (checks: {}; writers: {})",
                                           {name, names_of(kChecks), names_of(kWriters)}));
}

// The pointer leads into one of the constant tables, so it stays valid for the whole run; null
// means that the name isn't there.
const EngineName* find_name(std::span<const EngineName> rows, std::string_view name) {
  const auto row = std::ranges::find(rows, name, &EngineName::name);
  return row == rows.end() ? nullptr : &*row;
}

}  // namespace

Json engine_run(std::string_view name, const Json& input, std::chrono::sys_seconds now) {
  return run_check(name, CheckInput(input, now));
}

Json run_check(std::string_view name, const CheckInput& input) {
  const EngineName* row = find_name(kWriters, name);
  if (!row) row = find_name(kChecks, name);
  Json answer;
  // A check may stop at any depth by throwing one of these three types. CheckEnd is caught without
  // const so that its finished answer can be moved out.
  try {
    answer = row ? row->run(input) : not_supported(name);
  } catch (const BadArgument& error) {
    answer = engine_fail("bad_args", error.what());
  } catch (const Ambiguous& error) {
    answer = error.answer();
  } catch (CheckEnd& end) {
    answer = std::move(end.answer);
  }
  // Comes after the handlers so that failures carry the stamp as well.
  if (answer.is_object()) answer.set("engine", kEngineStamp);
  return answer;
}

std::string report_utc_date(std::chrono::sys_seconds time) {
  using namespace std::chrono;
  // Five seconds before the epoch thus print as 1970-01-01T00:00:00Z.
  time = std::max(time, sys_seconds());
  const sys_days day = floor<days>(time);
  const year_month_day date(day);
  // What is left after taking off the whole days lies between 0 and 86399 seconds, so the hours
  // stay below 24.
  const hh_mm_ss clock(time - day);
  std::array<char, 64> text{};
  std::snprintf(text.data(), text.size(), "%04d-%02u-%02uT%02d:%02d:%02dZ", static_cast<int>(date.year()),
                static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
                static_cast<int>(clock.seconds().count()));
  return text.data();
}

}  // namespace eda
