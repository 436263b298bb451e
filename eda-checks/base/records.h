// Reading the records of a board and its companions, leniently: what is missing
// or has another type reads as 0, "" or nothing.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// The `net` of a record, "" for copper on no net.
const std::string& record_net(const Json& record);
/// [x, y]
Point json_xy(const Json& value);
/// [[x, y], ...]
Ring json_point_list(const Json& value);
/// {x, y}
Point record_point(const Json& value);
/// Where a machine takes a part: at its `middle`, if that is known. Its origin may lie anywhere.
Point record_middle(const Json& component);
/// Two opposite corners [xa, ya, xb, yb]; nothing for any other value.
std::optional<Box> silk_box(const Json& value);

}  // namespace eda
