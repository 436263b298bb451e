// Which part of a library is a single STEP model for?
#pragma once

#include <filesystem>

#include "core/base/json.h"

/// The entry of a build's `parts` for args.stepPath: on args.footprint of the component args.name, which may be a
/// footprint's name as well. What isn't named is the first. Throws Refusal for a name that args.libraryPath hasn't got,
/// and Ambiguous where the first of several would lose a body that was made of another model.
Json part_of_model(const std::filesystem::path& settings_dir, const Json& args);
