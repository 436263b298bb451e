// What a library lacks for ordering its parts. A library can open in Fusion and
// look right while its parts have no part numbers for a bill of materials.
#pragma once

#include <string>

#include "core/base/json.h"

/// How many components carry which part numbers, with a sentence for each gap.
/// A library that can't be read gives {"ok": null, "unavailable"}.
Json bom_metadata_coverage(const std::string& library_path);
