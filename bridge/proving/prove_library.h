// Proves that one part of a library is complete and usable in Fusion, with pictures
// that a person can check.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_prove_library. A chain also passes `_frameSink`, a file that gets
/// each frame as a line of JSON once it is taken, `_skipSteps` and `_sharedWith`.
Json handle_prove_library(const Json& args, HandlerContext& context);

/// What the file lacks by now for a proof of that part, without a look at it in Fusion.
std::vector<std::string> faults_in_file(const std::filesystem::path& settings_dir, const std::string& library_path,
                                        const std::string& part);
