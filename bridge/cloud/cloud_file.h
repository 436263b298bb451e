// The cloud file that a caller means, by its ids or by a search.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

struct CloudFile {
  std::string project_id;
  std::string id;  // of the file or of one of its versions
  std::optional<std::string> name;
};

/// From args {projectId, urn}, else the one file that `query` means, in its latest version; ends the verb when there is
/// none, and throws Ambiguous for several.
CloudFile resolve_cloud_file(HandlerContext& context, const Json& args);
