// The cloud's hubs, their projects, and the top folders of a project.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "core/cloud/client.h"

class HandlerContext;

/// The answer to the question for the hubs; `aps_data_list` of its body lists them.
ApsResponse aps_hubs(const HandlerContext& context);
/// The first page of a hub's projects; empty when they can't be listed.
std::vector<Json> aps_hub_projects(const HandlerContext& context, std::string_view hub_id);
/// Empty when they can't be listed. They seldom change, so they are kept for six hours.
std::vector<Json> aps_top_folders(const HandlerContext& context, std::string_view hub_id, std::string_view project_id);

/// The text among the item's attributes, or "".
std::string aps_attr_str(const Json& item, std::string_view key);
