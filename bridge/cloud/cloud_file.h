// The cloud file that a caller means, by its ids or by a search.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

struct CloudFile {
  std::string project_id;
  std::string id;  // of the file or of one of its versions
  std::optional<std::string> name;
  Json::Array also_found = {};  // see CloudMatch
};

/// From args {projectId, urn}, else what `query` means, in its latest version; ends the verb when there is none.
CloudFile resolve_cloud_file(HandlerContext& context, const Json& args);

struct CloudMatch {
  Json hit;                // the search's row; null when nothing fits
  Json::Array also_found;  // what the name may mean as well, for the answer's `alsoFound`
};

/// The file that a caller means by a name: the one of exactly that name, and without one the newest whose name contains
/// it. A design's schematic, board and project count as one file, the one that was saved last. Throws Ambiguous, with
/// `hint`, when several have exactly that name. Ends the verb when the cloud can't be searched.
CloudMatch find_cloud_file(HandlerContext& context, const std::string& asked, const Json& project_id,
                           std::string_view hint);

std::string latest_version(const HandlerContext& context, const CloudFile& file);

struct StoredVersion {
  std::string storage_id;
  std::optional<std::string> name;
};
StoredVersion stored_version(const HandlerContext& context, const CloudFile& file, const std::string& version);

/// Ends the verb with what the cloud answered as `data`.
[[noreturn]] void refuse_cloud_answer(std::string_view error, std::initializer_list<Json::Member> data);
