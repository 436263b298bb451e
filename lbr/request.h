// Reading what callers ask the builders for.
#pragma once

#include <string_view>
#include <vector>

#include "core/base/json.h"

namespace lbr {

/// One request for each element of the array `list` of `args`: a copy of `args`
/// with the element's members on top. Without such an array, or with a `name` beside an empty one, `args` alone.
std::vector<Json> lbr_requests(const Json& args, std::string_view list);

}  // namespace lbr
