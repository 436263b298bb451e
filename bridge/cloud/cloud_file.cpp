#include "bridge/cloud/cloud_file.h"

#include <re2/re2.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>

#include "bridge/cloud/cloud.h"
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

constexpr std::int64_t kAllHits = 1'000'000;  // the one that is called so may be the oldest of them
constexpr std::size_t kMostGuesses = 12;
constexpr const char* kWhichFileHint = "Pass projectId and urn of the one that you mean.";

bool is_version(const std::string& id) { return contains(id, "?version=") || aps_file_id(id) != id; }

/// What the search found by a part of the name, newest first.
Json::Array files_containing(HandlerContext& context, const std::string& text, const Json& project_id) {
  const Json found =
      handle_aps_search(Json::object({{"query", text}, {"limit", kAllHits}, {"projectId", project_id}}), context);
  if (!found["success"].is_true()) throw Refusal{found};
  const Json::Array& hits = found["data"]["results"].items();
  return hits.empty() ? found["data"]["fallback"]["results"].items() : hits;
}

/// Those that are called so as a whole, else without their ending; the letters' case counts where it tells them apart.
Json::Array called_so(const std::string& asked, const Json::Array& hits) {
  for (const bool without_ending : {false, true}) {
    for (const bool in_any_case : {false, true}) {
      const auto folded = [&](const std::string& name) { return in_any_case ? lower(name) : name; };
      Json::Array found;
      std::ranges::copy_if(hits, std::back_inserter(found), [&](const Json& hit) {
        const std::string& name = hit["name"].as_text();
        return folded(without_ending ? name.substr(0, name.rfind('.')) : name) == folded(asked);
      });
      if (!found.empty()) return found;
    }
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

/// Fusion's own files of that full name, whose endings the cloud doesn't show.
Json::Array called_in_full(const HandlerContext& context, const std::string& asked, const std::string& shown,
                           Json::Array hits) {
  std::erase_if(hits, [&](const Json& hit) {
    const std::string name = lower(hit["name"].as_text());
    return name != lower(asked) && (name != lower(shown) || lower(full_name(context, hit)) != lower(asked));
  });
  return hits;
}

/// Files of one place and name share it.
std::string place_key(const HandlerContext& context, const Json& hit, const Json::Array& hits) {
  const auto is_namesake = [&](const Json& other) {
    return other["name"] == hit["name"] && other["projectId"] == hit["projectId"];
  };
  const std::string key = hit["projectId"].as_text() + "\n" + hit["name"].as_text();
  return std::ranges::count_if(hits, is_namesake) == 1 ? key : key + "\n" + folder_of_hit(context, hit).value_or("");
}

/// The newest file of each design, and all that belongs to none: of a library, each delivery may be a file.
Json::Array one_of_each_design(const HandlerContext& context, const Json::Array& hits) {
  static const RE2 drawing(R"((?i)\.(?:fprj|fsch|fbrd)$)");
  const auto is_drawing = [&](const Json& hit) { return RE2::PartialMatch(full_name(context, hit), drawing); };
  std::map<std::string, Json::Array> places;
  for (const Json& hit : hits) places[place_key(context, hit, hits)].push_back(hit);
  Json::Array found;
  for (const Json::Array& files : std::views::values(places)) {
    const bool is_design = files.size() > 1 && std::ranges::any_of(files, is_drawing);
    found.insert(found.end(), files.begin(), is_design ? files.begin() + 1 : files.end());
  }
  std::ranges::stable_sort(found, newest_first);
  return found;
}

/// Null when the cloud doesn't tell.
Json folder_name(const HandlerContext& context, const Json& hit) {
  const auto folder = folder_of_hit(context, hit);
  if (!folder) return {};
  const std::string project = aps_id(hit["projectId"].as_text());
  const ApsResponse answer = aps_get(context, fill("/data/v1/projects/{}/folders/{}", {project, aps_id(*folder)}));
  return answer.body["data"]["attributes"]["name"];
}

/// What an answer lists of one of several hits: {name, projectId, urn, projectName, lastModified}; where another one
/// has its name, that with its ending, and `folder`.
Json told_apart(const HandlerContext& context, const Json& hit, const Json::Array& hits) {
  Json told = Json::object({{"name", hit["name"]},
                            {"projectId", hit["projectId"]},
                            {"urn", aps_file_id(hit["id"].as_text())},
                            {"projectName", hit["projectName"]},
                            {"lastModified", hit["lastModified"]}});
  const auto is_namesake = [&](const Json& other) {
    return lower(other["name"].as_text()) == lower(hit["name"].as_text());
  };
  if (std::ranges::count_if(hits, is_namesake) > 1) {
    told.set("name", full_name(context, hit));
    told.set("folder", folder_name(context, hit));
  }
  return told;
}

}  // namespace

CloudMatch cloud_file_called(HandlerContext& context, const std::string& asked, const Json& project_id,
                             std::string_view hint) {
  static const RE2 own_file(R"((?i)(.+)\.(?:f3d|f3z|fprj|fsch|fbrd|flbr))");
  std::string shown = asked;
  const bool has_ending = RE2::FullMatch(asked, own_file, &shown);
  Json::Array hits = files_containing(context, shown, project_id);
  const Json::Array named = one_of_each_design(
      context, has_ending ? called_in_full(context, asked, shown, std::move(hits)) : called_so(asked, hits));
  const auto told = [&](const Json& hit) { return told_apart(context, hit, named); };
  if (const Json* one = the_one("cloud_file", asked, named, told, hint)) return {*one, {}};
  if (has_ending || hits.empty()) return {};

  hits.resize(std::min(hits.size(), kMostGuesses));
  hits = one_of_each_design(context, hits);
  CloudMatch newest{hits.front(), {}};
  for (std::size_t i = 1; i < hits.size(); ++i) newest.also_found.push_back(told_apart(context, hits[i], hits));
  return newest;
}

CloudFile resolve_cloud_file(HandlerContext& context, const Json& args) {
  const auto project_id = arg_str(args, "projectId"), id = arg_str(args, "urn");
  const std::string query(trim(text_arg(args, "query")));
  if (project_id && id) return {*project_id, *id, arg_str(args, "name")};
  if (query.empty()) refuse_plainly("Provide query, or projectId + urn.");
  CloudMatch match = cloud_file_called(context, query, args["projectId"], kWhichFileHint);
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
