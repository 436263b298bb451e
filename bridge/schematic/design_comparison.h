// Whether the open board is the one that its schematic means. Whoever orders, exports, reviews or updates a board asks
// here; what counts as a difference says the check engine (eda-checks/fabrication/cross_check.cpp).
#pragma once

#include "core/base/json.h"

struct DesignLook;

/// The differences, whether the two are `inStep`, and both in words under `faults`. `compared` is false, with `why`,
/// when no schematic is open beside the board: then only its `unwiredParts` are known, by their footprints. A failure
/// when one of them can't be read. Of a panel it compares the board. `liesAt` is where a schematic lies that isn't the
/// design's own, and only called so.
Json compare_designs(const DesignLook& look);
