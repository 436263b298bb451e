// A package body as a STEP file (ISO 10303-21, AP214): every solid a boundary
// representation with flat faces, coloured by its material.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "eda-checks/writers/body_solids.h"

namespace eda {

/// The same name and solids always give the same bytes.
std::string body_step_text(std::string_view name, const std::vector<BodySolid>& solids);

}  // namespace eda
