// What is wrong with a board that is about to be made.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"
#include "eda-checks/base/severity.h"

namespace eda {

/// {check, severity, message, at, hint}; the last two only where there is one. An error is certain: such a board can't
/// be made, or isn't the one that is meant. A warning is for a person to judge.
Json board_fault(std::string_view check, Severity severity, std::string message, std::string_view hint = {},
                 const Json& at = {});

}  // namespace eda
