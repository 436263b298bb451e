// What each mechanical operation accepts, as JSON Schema.
//
// The schemas are written in core/mech/schemas/, one file for each subject; order.json lists the operations as they
// are published. What recurs has a name in shapes.json. Wherever a schema may stand,
//
//   "length"                         is the shape of that name, and
//   {"is": "length", "maximum": 5}   is that shape with these keywords; `required` and `properties` add to its own.
#pragma once

#include "core/base/json.h"

/// Every operation's schema under its name, with all shapes written out.
const Json& mechanical_schemas();

/// Whether the request changes something, and so is journaled.
bool mech_is_write(const Json& request, const Json& schema);
