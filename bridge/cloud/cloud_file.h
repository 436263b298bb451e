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
};

/// From args {projectId, urn}, else the one file that `query` means, in its latest version; ends the verb when there is
/// none, and throws Ambiguous for several.
CloudFile resolve_cloud_file(HandlerContext& context, const Json& args);

/// A search's hits that a caller's name may mean, newest first: those that are called exactly so, with or without
/// ending, else those that contain it. Ends the verb when the cloud can't be searched.
Json::Array files_called(HandlerContext& context, const std::string& asked, const Json& project_id);

/// What a refusal lists of one of several hits: {name, projectId, urn, projectName, lastModified}; where another one
/// has its name, that with its ending, and `folder`.
Json told_apart(const HandlerContext& context, const Json& hit, const Json::Array& hits);

/// With its ending, which a search doesn't tell of Fusion's own files.
std::string full_name(const HandlerContext& context, const Json& hit);

std::string latest_version(const HandlerContext& context, const CloudFile& file);

struct StoredVersion {
  std::string storage_id;
  std::optional<std::string> name;
};
StoredVersion stored_version(const HandlerContext& context, const CloudFile& file, const std::string& version);

/// Ends the verb with what the cloud answered as `data`.
[[noreturn]] void refuse_cloud_answer(std::string_view error, std::initializer_list<Json::Member> data);
