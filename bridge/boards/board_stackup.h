// What EAGLE's design rules say about the layers of a board.
#pragma once

#include <string_view>

#include "core/base/json.h"

/// `layerSetup`, `copperLayers`, `copperCount`, `copperThickness_mm`, `dielectricBonds`, `dielectricThickness_raw`, and
/// `dielectricThickness_mm` where the board has Fusion's own stack.
Json stackup_of_board(std::string_view board);
/// {x_mm, y_mm, dielectric_mm} out of what board_thickness.py printed, as the add-in answered it; else null.
Json measured_board(const Json& answer);
