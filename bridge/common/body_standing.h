// Whether a 3D body stands on its pads. Only its maker knows, and a library doesn't keep it: so what isn't sure is
// noted beside the settings, where a proof finds it.
#pragma once

#include <filesystem>
#include <string>

#include "core/base/json.h"

/// After a body was saved under that URN, with its `standing` from package_model.py.
void note_unclear_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& standing);

/// Why it can't be told how that body stands; empty for all others.
std::string why_body_is_unclear(const std::filesystem::path& settings_dir, const std::string& urn);
