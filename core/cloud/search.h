// Finding cloud files by name: the walk to every project's top folders, the search
// below them through the cloud's index, and the look into folders themselves.
//
// Nothing here fails: a project or folder that can't be read adds nothing, and is counted.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// A top folder, or another one to look into.
struct WalkEntry {
  std::string hub_id, project_id, project_name, folder_id;
};

struct WalkCounts {
  std::int64_t hubs = 0, projects = 0, folders = 0;
  std::int64_t folders_read = 0, failed_listings = 0;
  std::int64_t cut_listings = 0;  // longer than what is read of one
};

/// What the walk keeps to; nothing for all hubs, all projects.
struct WalkFilter {
  std::optional<std::string> hub_id, project_id;
};

/// The top folders of every project, in the order of `hubs` and of their projects.
std::vector<WalkEntry> aps_walk_parallel(const HandlerContext& context, const std::vector<Json>& hubs,
                                         const WalkFilter& filter, WalkCounts& counts);

struct CloudQuery {
  std::string text;  // a part of the name, in any letter case; "" for every file
  bool with_hub_ids = false;
  /// Of each top folder. Folders tell their files in no order, so the newest may be among the others.
  std::optional<std::size_t> limit = {};
  bool index_only = false;  // new files may be missing, at half the requests
};

/// The files below those folders, {name, type, id, projectId, projectName, lastModified, hubId?},
/// each once, in the order of the folders.
std::vector<Json> aps_search_parallel(const HandlerContext& context, const std::vector<WalkEntry>& folders,
                                      const CloudQuery& query, WalkCounts& counts);

/// The files in those folders, and in the folders `depth` levels below, whose name holds
/// all the (lower-case) words; newest first. Lists `budget` folders at most.
std::vector<Json> folder_name_scan(const HandlerContext& context, const std::vector<WalkEntry>& folders,
                                   const std::vector<std::string>& words, int depth, std::size_t budget);

/// For a stable sort by `lastModified`; what has none comes last.
bool newest_first(const Json& a, const Json& b);
