// What is wrong with each board that follows a schematic.
#pragma once

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"
#include "eda-checks/review/schematic.h"

namespace eda {

constexpr const char* kAloneOnNet = "Alone on its net, misspelt or forgotten: {}";

/// As `board_fault` makes them: parts the wrong way round, and pins that nothing is joined to, those that a part needs
/// first. `board` may be null: it knows what modules join, which the sheets don't tell.
Json::Array circuit_faults(const Schematic& schematic, const BoardModel* board);

}  // namespace eda
