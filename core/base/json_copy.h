// Carrying members from one JSON object over to another.
#pragma once

#include <initializer_list>
#include <string_view>

#include "core/base/json.h"

/// Sets in `to`, in the order of `keys`, those members that `from` has and that aren't null.
template <typename Keys = std::initializer_list<std::string_view>>
void copy_known(const Json& from, const Keys& keys, Json& to) {
  for (const std::string_view key : keys)
    if (!from[key].is_null()) to.set(key, from[key]);
}
