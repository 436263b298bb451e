// Designs of the user's Autodesk cloud, opened in Fusion.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Opens a cloud file by `fileName` (the design of that name first), `fileId` or `urn`.
Json handle_open_cloud_file(const Json& args, HandlerContext& context);
/// Finds a cloud design by its name, or a part of it, and opens it, in the background unless `wait` is true.
Json handle_aps_open(const Json& args, HandlerContext& context);
/// Shows the design of that address, else the one of that name; one that is open comes forward.
Json show_cloud_design(const std::string& urn, const std::string& name, HandlerContext& context);
