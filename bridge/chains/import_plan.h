// What an import of a library will take: its stages with estimates from this
// machine's own records. Nothing is started for it.
#pragma once

#include <filesystem>
#include <string>

#include "core/base/json.h"

class HandlerContext;

struct FusionFacts {
  bool installed = false;
  bool running = false;
  bool addin_ready = false;
};

/// Answers fusion_plan_library_import. Arguments: parts [{modelPath}], stepPath.
Json plan_library_import(const std::filesystem::path& settings_dir, const FusionFacts& fusion, const Json& args);
/// The same for Fusion as it is now.
Json handle_plan_library_import(const Json& args, HandlerContext& context);

/// 45s, 2m, 6m 05s
std::string format_duration(double seconds);
