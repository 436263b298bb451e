// The cloud's hubs, their projects, and the top folders of a project.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "core/cloud/client.h"

class HandlerContext;

/// The answer to the question for the hubs; `aps_data_list` of its body lists them.
ApsResponse aps_hubs(const HandlerContext& context);
ApsList aps_hub_projects(const HandlerContext& context, std::string_view hub_id);
/// Nothing when they can't be listed. They seldom change, so they are kept for six hours.
std::optional<std::vector<Json>> aps_top_folders(const HandlerContext& context, std::string_view hub_id,
                                                 std::string_view project_id);

/// The text among the item's attributes, or "".
std::string aps_attr_str(const Json& item, std::string_view key);

// A file has one id, and each of its versions another. Both begin with the region of its hub:
// "urn:adsk.wipprod:dm.lineage:Abc", "urn:adsk.wipprod:fs.file:vf.Abc?version=4".

/// The id of a version's file; any other id as it is.
std::string aps_file_id(const std::string& id);
/// The id of a file's version with that number; nothing for what is no file's id.
std::optional<std::string> aps_version_id(std::string_view file_id, std::string_view number);
std::optional<std::string> aps_first_version_id(std::string_view file_id);
