// copper_balance: how much of the board each layer covers, and whether mirrored
// layers carry about the same. A board whose halves differ bends in the oven.

#include <algorithm>

#include "core/base/numbers.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/copper_maps.h"

namespace eda {
namespace {

// The limit itself still passes: shares of 70 and 50 percent are ok. kUnbalancedHint spells out
// the 20, so change both together.
constexpr double kMostDifference = 20;  // percent points between mirrored layers

constexpr const char* kBalancedHint =
    "Mirrored layers carry similar copper: the stack should stay flat through reflow.";
constexpr const char* kUnbalancedHint =
    "A mirrored pair differs by more than 20 points of copper: the board can bow or twist through reflow. Pour the "
    "lighter layer (apply_pours, a GND pour or copper thieving), or ask the fab to add thieving on its side.";

/// Of the board's area, in percent.
std::vector<double> layer_shares(const CopperMaps& maps) {
  // At least 1, so that an outline which covers no cell centre gives shares of 0 instead of a
  // division by zero.
  const double board_cells = max_number(static_cast<double>(maps.outline_mask.copper_cells()), 1);
  std::vector<double> shares;
  for (const CopperRaster& layer : maps.by_layer) {
    // Layer and mask have cells of the same size, so counts can stand in for areas: 3000 of 12000
    // cells is 25 percent.
    shares.push_back(static_cast<double>(layer.copper_cells()) * 100 / board_cells);
  }
  return shares;
}

Json layer_entries(const std::vector<StackLayer>& layers, const CopperMaps& maps, const std::vector<double>& shares) {
  Json entries = Json::array();
  // layers, maps.by_layer and shares run in parallel: index i means the same layer in each.
  for (std::size_t i = 0; i < layers.size(); ++i) {
    Json entry = Json::object({{"layer", layers[i].board_layer},
                               {"copperMm2", round_to(maps.by_layer[i].copper_area(), 1)},
                               {"percent", round_to(shares[i], 1)}});
    if (layers[i].is_plane) entry.set("plane", layers[i].plane_net);
    entries.push_back(std::move(entry));
  }
  return entries;
}

/// The first layer with the last, the second with the last but one and so on.
Json mirrored_pairs(const std::vector<StackLayer>& layers, const std::vector<double>& shares) {
  Json pairs = Json::array();
  // Four layers give the pairs 0-3 and 1-2. With an odd count the middle layer has no partner and
  // isn't judged. An empty list would wrap size() - 1 around, but load_copper_inputs refuses that.
  for (std::size_t upper = 0, lower = layers.size() - 1; upper < lower; ++upper, --lower) {
    // Judged before rounding, so a difference of 20.04 is shown as 20 with ok false.
    const double difference = std::abs(shares[upper] - shares[lower]);
    pairs.push_back(Json::object({{"layers", Json::array({layers[upper].board_layer, layers[lower].board_layer})},
                                  {"percent", Json::array({round_to(shares[upper], 1), round_to(shares[lower], 1)})},
                                  {"differencePoints", round_to(difference, 1)},
                                  {"ok", difference <= kMostDifference}}));
  }
  return pairs;
}

}  // namespace

Json engine_copper_balance(const CheckInput& input) {
  const CopperInputs inputs = load_copper_inputs(input);
  // No net filter is passed, so the copper of all nets counts.
  const CopperMaps maps = build_copper_maps(inputs, read_resolution_mm(input.args()));
  const std::vector<double> shares = layer_shares(maps);
  const Json pairs = mirrored_pairs(inputs.layers, shares);
  // True for an empty list as well, so a stack of one layer counts as balanced.
  const bool balanced = std::ranges::all_of(pairs.items(), [](const Json& pair) { return pair["ok"].is_true(); });
  // Copper of these pours is absent from the shares, so their hint takes the place of both others,
  // whatever balanced says.
  const Json not_poured = pours_without_regions(inputs);
  const char* hint = balanced ? kBalancedHint : kUnbalancedHint;
  return Json::object({{"success", true},
                       {"boardMm2", round_to(maps.outline_mask.copper_area(), 1)},
                       {"resolutionMm", maps.step()},
                       {"layers", layer_entries(inputs.layers, maps, shares)},
                       {"pairs", pairs},
                       {"balanced", balanced},
                       {"poursWithoutRegions", not_poured},
                       {"_hint", not_poured.empty() ? hint : kUnpouredHint}});
}

}  // namespace eda
