// Projects and folders in the cloud: the words that answers have for them, and what a caller means by such a word.
//
// The cloud knows them by ids. Fusion's answers tell a place as `project`, the project's name, and `folder`, the path
// below its top: "Boards/2026". Callers may post either.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The hub that has a project, with the project's top folders.
struct CloudProject {
  std::string hub_id;
  std::vector<Json> top_folders;
};
/// Nothing when none of these hubs has it.
std::optional<CloudProject> find_cloud_project(const HandlerContext& context, const std::vector<std::string>& hub_ids,
                                               const std::string& project_id);

/// The arguments with the ids of the hub, the project and the folder that they name. A word that names no hub or
/// project stays as it is. Throws Ambiguous for the name of several, and ends the verb where there is no such folder.
Json with_place_ids(const Json& args, const HandlerContext& context);

/// The path of a folder below its project's top; null when the cloud doesn't tell.
Json cloud_folder_path(const HandlerContext& context, const std::string& project_id, std::string folder_id);
