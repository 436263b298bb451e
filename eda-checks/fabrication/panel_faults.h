// What a panel's order has to know of it, from what the panel's own file notes (designs/panel.cpp).
#pragma once

#include "core/base/json.h"

namespace eda {

/// As board_faults.h has them: a broken rule of the fab is an error, and its advice a warning. None for a null `panel`.
Json::Array panel_faults(const Json& panel);

/// What is found of a part is found of all its copies, and said once. `names` has the originals of copied names, as the
/// panel's `copies` for parts and its `nets` do: they take the copies' place, and of equal rows one stays.
Json said_once(Json found, const Json& names);
/// The rule check's answer without the errors that lie in further copies alone.
Json first_copys_errors(Json drc, const Json& panel);

}  // namespace eda
