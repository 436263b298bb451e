// Whether a 3D body stands on its pads. Only its maker knows, and a library doesn't keep it: so it is noted beside the
// settings, where a proof finds it.
#pragma once

#include <filesystem>
#include <string>

#include "core/base/json.h"
#include "lbr/element.h"

/// What a model has to stand on, as `lbr_read_pads` tells it: the holes, and the pads that are on top. None for null.
Json pads_under_model(const lbr::LbrElement* footprint);

/// After a body was saved under that URN: its `standing` on those pads from package_environment.py, and its STEP's
/// SHA-256.
void note_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& standing,
               const Json& pads, const Json& model_hash);

/// Whether that body was made of another STEP model than the one of that SHA-256. False for an unknown one.
bool is_body_of_another_model(const std::filesystem::path& settings_dir, const std::string& urn,
                              const std::string& model_hash);

/// Whether that body was made of another STEP model, or for pads that lie elsewhere by now. False for an unknown one.
bool is_outdated_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& pads,
                      const std::string& model_hash);

/// Why that body may not stand on the footprint's pads as they are now: it wasn't sure from the beginning, or they were
/// changed since. Empty for all others.
std::string why_body_is_doubtful(const std::filesystem::path& settings_dir, const std::string& urn, const Json& pads);
