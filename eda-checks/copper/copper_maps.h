// The board's copper painted layer by layer: what copper_balance and return_path look at.
#pragma once

#include <string>
#include <vector>

#include "eda-checks/base/check_input.h"
#include "eda-checks/copper/copper_raster.h"
#include "eda-checks/copper/stackup.h"

namespace eda {

struct CopperInputs {
  const BoardModel& board;
  const Json::Array& pours;
  std::vector<StackLayer> layers;  // never empty
};

/// The check ends when the board, its outline or the stack-up is missing.
CopperInputs load_copper_inputs(const CheckInput& input);

/// The cell size that the caller wants, from 0.02 to 1 mm.
double read_resolution_mm(const Json& args);

struct CopperMaps {
  CopperRaster outline_mask;
  std::vector<CopperRaster> by_layer;  // as `layers`

  double step() const { return outline_mask.step(); }
};

/// All copper within the outline; poured copper as the pours' regions tell, a
/// plane as the whole board. With `nets`, tracks, pads and vias of other nets are
/// left out, but no pour and no copper without a net. The cells get larger than
/// `step` where the board would need too many.
CopperMaps build_copper_maps(const CopperInputs& inputs, double step, const NameSet* nets = nullptr);

/// The copper of these pours on one layer.
void paint_pours(const Json::Array& pours, const std::string& layer, CopperRaster& raster);

/// {net, layer} of each drawn pour that was never poured: the maps lack its copper.
Json pours_without_regions(const CopperInputs& inputs);
inline constexpr const char* kUnpouredHint =
    "The pours in poursWithoutRegions have no copper yet, so this says little: pour the board (repour) and measure "
    "again.";

}  // namespace eda
