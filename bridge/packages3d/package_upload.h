// A 3D package's way into the cloud when Fusion's own upload doesn't get through, and the
// name by which a library knows it there.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// What a library binds, from the id of a cloud file; nothing when that is no such id.
std::optional<std::string> wip_urn_of(std::string_view file_id);

/// Uploads a design as a new file of the folder and answers its `wip_urn`; that of the file that is
/// there already when the name is taken. Throws Refusal when there is neither.
std::string upload_package(HandlerContext& context, const std::string& project_id, const std::string& folder_id,
                           const std::string& local_path, const std::string& file_name);
