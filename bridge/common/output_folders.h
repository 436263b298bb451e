// Where the verbs that write files about the open board put them.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The caller's `outputDir`, else that folder below the system's temporary one; absolute, with "/" between folders.
std::string export_output_dir(HandlerContext& context, const Json& args, std::string_view default_folder);
/// The arguments with `outputPath` and `outputDir` made absolute, for what is sent into Fusion: it has a working folder
/// of its own.
Json with_whole_paths(Json args);
/// The answer of a verb whose file didn't reach the disk.
Json write_failed(const std::string& path, const std::string& problem);
