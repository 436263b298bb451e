// Findings that say the same of many are one line with a number.
#pragma once

#include "core/base/json.h"

namespace eda {

/// The findings in their order. More than three of one check and severity are one, with the `message` of the first,
/// their `count`, and `of` whom they are.
Json without_repeats(const Json& findings);

}  // namespace eda
