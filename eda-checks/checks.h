// The checks that the engine answers, one function each. `engine.cpp` names them.
#pragma once

#include "core/base/json.h"
#include "eda-checks/base/check_input.h"

namespace eda {

Json engine_board_report(const CheckInput& input);

}  // namespace eda
