#include "bridge/cloud/cloud_file.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <utility>

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_place.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"
#include "core/cloud/search.h"
#include "core/context.h"

namespace {

constexpr std::int64_t kAllHits = 1'000'000;  // the file of exactly that name may be the oldest of them
constexpr std::size_t kMostGuesses = 12;
constexpr const char* kWhichFileHint = "Pass projectId and urn of the one that you mean.";
constexpr const char* kWhoseFileHint =
    "Pass the file's project as projectId: its id, or its name, which stands beside the file's id.";

bool is_version(const std::string& id) { return contains(id, "?version=") || aps_file_id(id) != id; }

/// What the search found by a part of the name, newest first.
Json::Array files_containing(HandlerContext& context, const std::string& text, const Json& project_id) {
  const Json found =
      handle_aps_search(Json::object({{"query", text}, {"limit", kAllHits}, {"projectId", project_id}}), context);
  if (!found["success"].is_true()) throw Refusal{found};
  const Json::Array& hits = found["data"]["results"].items();
  return hits.empty() ? found["data"]["fallback"]["results"].items() : hits;
}

std::string without_ending(const std::string& name) { return name.substr(0, name.rfind('.')); }

/// The files of that name. Where none is written exactly so, letter case doesn't count, and then the ending doesn't.
Json::Array with_name(const std::string& asked, const Json::Array& hits) {
  const std::function<bool(const std::string&)> comparisons[] = {
      [&](const std::string& name) { return name == asked; },
      [&](const std::string& name) { return lower(name) == lower(asked); },
      [&](const std::string& name) { return without_ending(name) == asked; },
      [&](const std::string& name) { return lower(without_ending(name)) == lower(asked); },
  };
  for (const auto& is_meant : comparisons) {
    Json::Array found;
    for (const Json& hit : hits)
      if (is_meant(hit["name"].as_text())) found.push_back(hit);
    if (!found.empty()) return found;
  }
  return {};
}

/// With its ending, which a search doesn't tell of Fusion's own files.
std::string full_name(const HandlerContext& context, const Json& hit) {
  const CloudFile file{hit["projectId"].as_text(), hit["id"].as_text(), hit["name"].as_text()};
  try {
    return stored_version(context, file, latest_version(context, file)).name.value_or(*file.name);
  } catch (const Refusal&) {  // the others can still be told
    return *file.name;
  }
}

/// The files of that name with its ending. `shown` is the name without it, as a search tells Fusion's own files.
Json::Array with_full_name(const HandlerContext& context, const std::string& asked, const std::string& shown,
                           const Json::Array& hits) {
  Json::Array found;
  for (const Json& hit : hits) {
    const std::string name = lower(hit["name"].as_text());
    const bool may_be_meant = name == lower(shown);
    if (name == lower(asked) || (may_be_meant && lower(full_name(context, hit)) == lower(asked))) found.push_back(hit);
  }
  return found;
}

/// A key that all files of one name in one folder share. The cloud is asked for the folder only where there are
/// namesakes.
std::string place_key(const HandlerContext& context, const Json& hit, const Json::Array& hits) {
  const auto is_namesake = [&](const Json& other) {
    return other["name"] == hit["name"] && other["projectId"] == hit["projectId"];
  };
  const std::string key = hit["projectId"].as_text() + "\n" + hit["name"].as_text();
  return std::ranges::count_if(hits, is_namesake) == 1 ? key : key + "\n" + folder_of_hit(context, hit).value_or("");
}

/// The newest file of each design, whose files share folder and name; and all other files, also where those do, as the
/// deliveries of a library may. `hits` come newest first, and so does what is found.
Json::Array one_of_each_design(const HandlerContext& context, const Json::Array& hits) {
  static const RE2 design_file(R"((?i)\.(?:fprj|fsch|fbrd)$)");
  const auto is_of_design = [&](const Json& hit) { return RE2::PartialMatch(full_name(context, hit), design_file); };
  std::map<std::string, Json::Array> places;
  for (const Json& hit : hits) places[place_key(context, hit, hits)].push_back(hit);
  Json::Array found;
  for (const Json::Array& files : std::views::values(places)) {
    const bool is_design = files.size() > 1 && std::ranges::any_of(files, is_of_design);
    found.insert(found.end(), files.begin(), is_design ? files.begin() + 1 : files.end());
  }
  std::ranges::stable_sort(found, newest_first);
  return found;
}

/// Null when the cloud doesn't tell.
Json folder_path(const HandlerContext& context, const Json& hit) {
  const auto folder = folder_of_hit(context, hit);
  return folder ? cloud_folder_path(context, hit["projectId"].as_text(), *folder) : Json();
}

/// "Project/folder", as the `path` of an open document begins.
std::string place_of(const HandlerContext& context, const Json& hit) {
  const std::string folder = folder_path(context, hit).as_text();
  return hit["projectName"].as_text() + (folder.empty() ? "" : "/") + folder;
}

/// What an answer lists of one of several hits: {name, projectId, urn, projectName, lastModified}. Where others have
/// its name, its ending and `folder` tell it from them.
Json candidate_row(const HandlerContext& context, const Json& hit, const Json::Array& hits) {
  Json row = Json::object({{"name", hit["name"]},
                           {"projectId", hit["projectId"]},
                           {"urn", aps_file_id(hit["id"].as_text())},
                           {"projectName", hit["projectName"]},
                           {"lastModified", hit["lastModified"]}});
  const auto is_namesake = [&](const Json& other) {
    return lower(other["name"].as_text()) == lower(hit["name"].as_text());
  };
  if (std::ranges::count_if(hits, is_namesake) > 1) {
    row.set("name", full_name(context, hit));
    row.set("folder", folder_path(context, hit));
  }
  return row;
}

/// The newest hit, with the others as `also_found`.
CloudMatch newest_of(const HandlerContext& context, Json::Array hits) {
  if (hits.empty()) return {};
  hits.resize(std::min(hits.size(), kMostGuesses));
  hits = one_of_each_design(context, hits);
  CloudMatch newest{hits.front(), {}};
  for (std::size_t i = 1; i < hits.size(); ++i) newest.also_found.push_back(candidate_row(context, hits[i], hits));
  return newest;
}

/// The file with that id, or the version, among those that the query finds.
CloudFile with_id(HandlerContext& context, const std::string& query, const std::string& id) {
  for (const Json& hit : files_containing(context, without_ending(query), {}))
    if (aps_file_id(hit["id"].as_text()) == aps_file_id(id))
      return {hit["projectId"].as_text(), id, opt_text_member(hit, "name")};
  refuse_plainly(fill("No cloud file matching '{}' has the id {}.", {query, id}));
}

}  // namespace

CloudMatch find_cloud_file(HandlerContext& context, const std::string& name_or_path, const Json& project_id,
                           std::string_view hint) {
  static const RE2 own_file(R"((?i)(.+)\.(?:f3d|f3z|fprj|fsch|fbrd|flbr))");
  const std::size_t slash = name_or_path.rfind('/');
  const std::string asked = name_or_path.substr(slash + 1);  // all of it where there is no slash
  std::string shown = asked;
  const bool has_ending = RE2::FullMatch(asked, own_file, &shown);
  Json::Array hits = files_containing(context, shown, project_id);
  if (slash != std::string::npos)
    std::erase_if(hits, [&, place = name_or_path.substr(0, slash)](const Json& hit) {
      return lower(hit["name"].as_text()) != lower(shown) || lower(place_of(context, hit)) != lower(place);
    });
  const Json::Array named =
      one_of_each_design(context, has_ending ? with_full_name(context, asked, shown, hits) : with_name(asked, hits));
  const auto row = [&](const Json& hit) { return candidate_row(context, hit, named); };
  if (const Json* one = the_one("cloud_file", asked, named, row, hint)) return {*one, {}};
  if (has_ending) return {};  // who writes the ending means that very file
  return newest_of(context, hits);
}

CloudFile resolve_cloud_file(HandlerContext& context, const Json& args) {
  const auto project_id = arg_str(args, "projectId");
  auto id = arg_str(args, "urn");
  std::string query(trim(text_arg(args, id ? "query" : args["query"].is_null() ? "name" : "query")));
  if (!id && query.starts_with("urn:")) id = std::exchange(query, "");
  if (project_id && id) return {*project_id, *id, arg_str(args, "name")};
  if (query.empty() && id) refuse_plainly("Provide query, or projectId + urn.", {{"_hint", kWhoseFileHint}});
  if (query.empty()) refuse_plainly("Provide query, or projectId + urn.");
  if (id) return with_id(context, query, *id);
  CloudMatch match = find_cloud_file(context, query, args["projectId"], kWhichFileHint);
  if (match.hit.is_null()) refuse_plainly(fill("No cloud file matching '{}'.", {query}));
  // The index may still know an older version.
  return {match.hit["projectId"].as_text(), aps_file_id(match.hit["id"].as_text()), opt_text_member(match.hit, "name"),
          std::move(match.also_found)};
}

std::string latest_version(const HandlerContext& context, const CloudFile& file) {
  if (is_version(file.id)) return file.id;
  const ApsResponse answer =
      aps_get(context, fill("/data/v1/projects/{}/items/{}", {aps_id(file.project_id), url_component(file.id)}));
  const auto version = opt_text_member(answer.body["data"]["relationships"]["tip"]["data"], "id");
  if (!answer.ok() || !version)
    refuse_cloud_answer("Could not resolve a version.", {{"detail", Json::array({answer.status, answer.body})}});
  return *version;
}

StoredVersion stored_version(const HandlerContext& context, const CloudFile& file, const std::string& version) {
  const ApsResponse answer =
      aps_get(context, fill("/data/v1/projects/{}/versions/{}", {aps_id(file.project_id), url_component(version)}));
  const auto storage_id = opt_text_member(answer.body["data"]["relationships"]["storage"]["data"], "id");
  if (!answer.ok() || !storage_id)
    refuse_cloud_answer("Could not find storage for this version.",
                        {{"detail", Json::array({answer.status, answer.body})}});
  return {*storage_id, opt_text_member(answer.body["data"]["attributes"], "name")};
}

void refuse_cloud_answer(std::string_view error, std::initializer_list<Json::Member> data) {
  refuse_plainly(error, {{"data", Json::object(data)}});
}
