// Names of parts and nets that a caller gives. One that the board doesn't have is refused: a filter that fits nothing
// would make every answer look clean.
#pragma once

#include <string>
#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

/// Null when the board has all of them, else the check's answer.
Json no_such_parts(const BoardModel& board, const std::vector<std::string>& refs);
Json no_such_nets(const BoardModel& board, const std::vector<std::string>& nets);

}  // namespace eda
