// The test project: a small circuit around one component of a library, written as EAGLE
// files and opened in Fusion. The latest one is remembered, for demos to come back to.
#pragma once

#include <filesystem>
#include <optional>

#include "core/base/json.h"

class HandlerContext;

/// The verb. `libraryPath` alone is enough. Its answer tells the open documents' ids.
Json make_test_project(const Json& args, HandlerContext& context);

/// The latest project: {"sch", "brd", "docBase": the documents' name in lower case}.
std::optional<Json> testproject_last(const std::filesystem::path& settings_dir);

/// The answer of show_project when nobody names a design.
Json show_test_project(HandlerContext& context);
