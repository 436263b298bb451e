/*
 * Turns the name of a tour beat into a list of named steps, each with a JSON action for an editor
 * or for the 3D camera. Nothing is carried out here: the small builders make the actions, the
 * plans put them in order, and tour_choreography picks the plan. Only the board in 3D depends on
 * the design, as its plan changes when a controller is found among the parts. The order within a
 * plan matters, since later zooms and tilts largely take back earlier ones.
 */
#include "bridge/show/choreography.h"

#include <algorithm>

#include "core/base/text.h"

namespace {

using Plan = std::vector<ChoreographyStep>;

// In the editors

Json sweep(std::initializer_list<std::pair<double, double>> points) {
  Json path = Json::array();
  for (const auto& [fx, fy] : points) path.push_back(Json::array({fx, fy}));
  return Json::object({{"action", "sweep"}, {"path", path}});
}

/// Down the left column of pins, then up the right one.
Json pin_sweep_action() {
  // Y grows downwards: it runs from 0.3 to 0.65 at x 0.4, then back from 0.6 to 0.32 at x 0.62.
  return sweep({{0.4, 0.3},
                {0.4, 0.37},
                {0.4, 0.44},
                {0.4, 0.51},
                {0.4, 0.58},
                {0.4, 0.65},
                {0.62, 0.6},
                {0.62, 0.45},
                {0.62, 0.32}});
}

Json fit_action() { return Json::object({{"action", "fit"}}); }
// Differs from camera_zoom by `steps`, though both name their action "zoom"; this one belongs in
// the plans for the editors.
Json zoom_action(double factor) { return Json::object({{"action", "zoom"}, {"factor", factor}, {"steps", 12}}); }

// In 3D

Json iso() { return Json::object({{"action", "iso"}}); }
Json camera_zoom(double factor) { return Json::object({{"action", "zoom"}, {"factor", factor}}); }
Json orbit(int degrees) { return Json::object({{"action", "orbit"}, {"degrees", degrees}}); }
Json tilt(int degrees) { return Json::object({{"action", "tilt"}, {"degrees", degrees}}); }

/// The camera counts in centimetres.
Json focus_on(const TourPart& part) {
  // A part at 25 mm gives 2.5. The fixed height of 0.15 is 1.5 mm.
  return Json::object({{"action", "focus"}, {"x", part.x_mm / 10}, {"y", part.y_mm / 10}, {"z", 0.15}});
}

// The beats

Plan library_plan() {
  // The two factors nearly cancel out, 1.6 * 0.62 = 0.992, so the view ends about as large as it
  // began. Whoever changes one has to change the other.
  return {
      {"the symbol", sweep({{0.42, 0.35}, {0.46, 0.45}, {0.5, 0.55}, {0.55, 0.62}})},
      {"the package table", sweep({{0.8, 0.3}, {0.86, 0.34}, {0.92, 0.35}})},
      {"footprint and 3D previews", sweep({{0.84, 0.78}, {0.86, 0.83}, {0.92, 0.83}, {0.94, 0.86}})},
      {"back to the symbol", sweep({{0.7, 0.6}, {0.55, 0.5}, {0.45, 0.42}})},
      {"zoom-in", zoom_action(1.6)},
      {"zoom-out", zoom_action(0.62)},
  };
}

// 2.0 * 0.5 undoes the first zoom exactly; the second, by 1.5, is ended by the fit instead.
Plan symbol_plan() {
  return {
      {"pin sweep", pin_sweep_action()}, {"zoom-in", zoom_action(2.0)},   {"read the pins", pin_sweep_action()},
      {"zoom-out", zoom_action(0.5)},    {"zoom-in-2", zoom_action(1.5)}, {"fit-2", fit_action()},
  };
}

Plan footprint_plan() {
  return {
      {"pad sweep", sweep({{0.42, 0.32},
                           {0.5, 0.32},
                           {0.58, 0.32},
                           {0.62, 0.45},
                           {0.62, 0.6},
                           {0.62, 0.72},
                           {0.5, 0.77},
                           {0.38, 0.7},
                           {0.38, 0.5}})},
      {"zoom-in", zoom_action(1.8)},
      {"pad sweep close", sweep({{0.44, 0.4}, {0.56, 0.4}, {0.58, 0.55}, {0.56, 0.66}, {0.44, 0.66}, {0.42, 0.52}})},
      {"zoom-out", zoom_action(0.55)},
      {"zoom-in-2", zoom_action(2.4)},
      {"fit-2", fit_action()},
  };
}

Plan schematic_plan() {
  return {
      {"zoom-in", zoom_action(2.2)},
      {"net sweep", sweep({{0.4, 0.4}, {0.5, 0.42}, {0.6, 0.45}, {0.6, 0.58}, {0.48, 0.62}, {0.4, 0.56}})},
      {"zoom-out", zoom_action(0.45)},
      {"zoom-in-2", zoom_action(1.6)},
      {"fit-2", fit_action()},
  };
}

Plan board2d_plan() {
  return {
      {"zoom-in", zoom_action(2.4)},
      {"copper sweep", sweep({{0.42, 0.42}, {0.5, 0.45}, {0.58, 0.48}, {0.58, 0.58}, {0.48, 0.6}, {0.42, 0.54}})},
      {"zoom-out", zoom_action(0.42)},
      {"zoom-in-2", zoom_action(1.7)},
      {"fit-2", fit_action()},
  };
}

// The tilts add up to 2 degrees and the zooms to a factor of 1.02, so the last step goes back to
// the iso view to clear what is left.
Plan chip_plan() {
  return {
      {"iso", iso()},         {"orbit-1", orbit(35)}, {"tilt-down", tilt(-28)}, {"zoom-leads", camera_zoom(1.7)},
      {"orbit-2", orbit(55)}, {"orbit-3", orbit(55)}, {"tilt-up", tilt(30)},    {"zoom-out", camera_zoom(0.6)},
      {"home", iso()},
  };
}

// The focus comes before the zoom, so that the camera closes in on the controller and not on the
// middle of the board.
Plan controller_plan(const TourPart& controller) {
  return {
      {"iso", iso()},
      {"orbit-1", orbit(40)},
      {"focus the controller", focus_on(controller)},
      {"zoom-in", camera_zoom(2.2)},
      {"tilt-low", tilt(-30)},
      {"orbit-2", orbit(70)},
      {"tilt-back", tilt(25)},
      {"zoom-out", camera_zoom(0.45)},
      {"whole board", iso()},
  };
}

// Nothing tilts back by 30 degrees here; the closing iso step does that.
Plan whole_board_plan() {
  return {
      {"iso", iso()},         {"orbit-1", orbit(40)},          {"zoom-in", camera_zoom(1.5)}, {"tilt-low", tilt(-30)},
      {"orbit-2", orbit(70)}, {"zoom-out", camera_zoom(0.66)}, {"whole board", iso()},
  };
}

/// The part that the board is named after, else one that is named like a chip; null when there is neither.
const TourPart* find_controller(const std::vector<TourPart>& parts, std::string_view board_name) {
  const std::string wanted = lower(board_name);
  // The test for an empty name is needed because every value contains the empty text, which would
  // make the first part the controller. Case is ignored: a board "abc12" finds the value
  // "ABC123-X".
  auto found = std::ranges::find_if(
      parts, [&](const TourPart& part) { return !wanted.empty() && contains(lower(part.value), wanted); });
  if (found == parts.end())
    found = std::ranges::find_if(parts, [](const TourPart& part) {
      // Compares beginnings only, so U1 also takes in U10 to U19; the first match in the list's
      // order wins.
      const std::string name = upper(part.name);
      return name.starts_with("IC") || name.starts_with("U1");
    });
  // Points into the caller's `parts`, so it is valid only while that vector stays unchanged.
  return found == parts.end() ? nullptr : &*found;
}

}  // namespace

std::vector<ChoreographyStep> tour_choreography(std::string_view beat, const std::vector<TourPart>& parts,
                                                std::string_view board_name) {
  if (beat == "library") return library_plan();
  if (beat == "symbol") return symbol_plan();
  if (beat == "footprint") return footprint_plan();
  if (beat == "schematic") return schematic_plan();
  if (beat == "board2d") return board2d_plan();
  if (beat == "chip") return chip_plan();
  // An unknown beat gives an empty plan, not an error. Past this line the beat is board3d.
  if (beat != "board3d") return {};
  const TourPart* controller = find_controller(parts, board_name);
  return controller ? controller_plan(*controller) : whole_board_plan();
}
