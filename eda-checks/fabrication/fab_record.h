// One fab's capability record: the limits it states, and what to know about them.
#pragma once

#include <string_view>

#include "core/base/json.h"

namespace eda {

/// Limit names with their values: minTrack, minClearance ... maxLayers.
Json fab_record_limits(const Json& record);

/// What the record says to a limit, such as for which copper it holds; null for nothing.
Json limit_condition(const Json& record, std::string_view limit);

/// Whether the fab drills vias through the whole board only, by the layer setup of its rules. False where they don't
/// tell.
bool makes_through_vias_only(const Json& record);

/// Which record this is, when and where it was read, under which conditions it
/// holds, and whether it fits the board's layer count and copper weight.
/// `stack` may be null.
Json fab_summary(const Json& record, const Json& args, const Json& stack);

}  // namespace eda
