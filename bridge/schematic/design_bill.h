// The bill of materials of the open design, from its sheets and its board. The check engine says which parts are one
// line and what they are called (eda-checks/fabrication/bom.cpp).
//
// Both bills have the texts of their `files` [{name, text}]; bridge/exports/bill_of_materials.h writes these.
#pragma once

#include "core/base/json.h"

struct DesignLook;

/// The check engine's answer. `args`: `variant`, the current one without it, and `boards`. Throws Refusal for an
/// unknown variant.
Json design_bill(const DesignLook& look, const Json& args);
/// The bill of what is on the board, also when no schematic is open beside it.
Json board_bill(const DesignLook& look);
