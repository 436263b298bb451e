// A 3D package's way into the cloud when Fusion's own upload doesn't get through.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Uploads a design as a new file of the folder and answers its `wip_urn`; that of the file that is
/// there already when the name is taken. Throws Refusal when there is neither.
std::string upload_package(HandlerContext& context, const std::string& project_id, const std::string& folder_id,
                           const std::string& local_path, const std::string& file_name);
