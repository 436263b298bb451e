// Findings that say the same of many are one line with a number.
#pragma once

#include "core/base/json.h"

namespace eda {

/// The findings in their order. More than three of one check and severity, with the same `missing`, are one: with the
/// first one's `message` and `fix` as examples, their `count`, and `of`: the parts, pins or nets that they are about.
Json without_repeats(const Json& findings);

}  // namespace eda
