#include "bridge/cloud/cloud_file.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>

#include "bridge/cloud/cloud.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"
#include "core/context.h"

namespace {

constexpr int kMostHits = 50;
constexpr const char* kWhichFileHint = "Pass projectId and urn of the one that you mean.";

bool is_version(const std::string& id) { return contains(id, "?version=") || aps_file_id(id) != id; }

/// All when none is called so.
Json::Array called_so(const std::string& asked, Json::Array hits) {
  for (const bool in_any_case : {false, true}) {  // which counts only where nothing fits as it is
    const auto folded = [&](const std::string& name) { return in_any_case ? lower(name) : name; };
    const auto is_called_so = [&](const Json& hit) {
      const std::string name = folded(hit["name"].as_text());
      return name == folded(asked) || name.substr(0, name.rfind('.')) == folded(asked);
    };
    if (std::ranges::none_of(hits, is_called_so)) continue;
    std::erase_if(hits, std::not_fn(is_called_so));
    break;
  }
  return hits;
}

/// Null when the cloud doesn't tell.
Json folder_name(const HandlerContext& context, const Json& hit) {
  const auto folder = folder_of_hit(context, hit);
  if (!folder) return {};
  const std::string project = aps_id(hit["projectId"].as_text());
  const ApsResponse answer = aps_get(context, fill("/data/v1/projects/{}/folders/{}", {project, aps_id(*folder)}));
  return answer.body["data"]["attributes"]["name"];
}

}  // namespace

CloudFile resolve_cloud_file(HandlerContext& context, const Json& args) {
  auto project_id = arg_str(args, "projectId"), id = arg_str(args, "urn"), name = arg_str(args, "name");
  const std::string query(trim(text_arg(args, "query")));
  if (!query.empty() && !(project_id && id)) {
    const Json::Array hits = files_called(context, query, args["projectId"]);
    const auto told = [&](const Json& hit) { return told_apart(context, hit, hits); };
    const Json* hit = the_one("cloud_file", query, hits, told, kWhichFileHint);
    if (!hit) refuse_plainly(fill("No cloud file matching '{}'.", {query}));
    project_id = opt_text_member(*hit, "projectId"), name = opt_text_member(*hit, "name");
    id = aps_file_id((*hit)["id"].as_text());  // the index may still know an older version
  }
  if (!project_id || !id) refuse_plainly("Provide query, or projectId + urn.");
  return {*project_id, *id, name};
}

Json::Array files_called(HandlerContext& context, const std::string& asked, const Json& project_id) {
  // The cloud shows Fusion's own files without their endings.
  static const RE2 own_file(R"((?i)(.+)\.(?:f3d|f3z|fprj|fsch|fbrd|flbr))");
  std::string shown = asked;
  const bool has_ending = RE2::FullMatch(asked, own_file, &shown);
  const Json found =
      handle_aps_search(Json::object({{"query", shown}, {"limit", kMostHits}, {"projectId", project_id}}), context);
  if (!found["success"].is_true()) throw Refusal{found};
  Json::Array hits = found["data"]["results"].items();
  if (hits.empty()) hits = found["data"]["fallback"]["results"].items();
  hits = called_so(shown, std::move(hits));
  if (!has_ending) return hits;
  std::erase_if(hits, [&](const Json& hit) {
    const std::string name = lower(hit["name"].as_text());
    return name != lower(asked) && (name != lower(shown) || lower(full_name(context, hit)) != lower(asked));
  });
  return hits;
}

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

std::string full_name(const HandlerContext& context, const Json& hit) {
  const CloudFile file{hit["projectId"].as_text(), hit["id"].as_text(), hit["name"].as_text()};
  try {
    return stored_version(context, file, latest_version(context, file)).name.value_or(*file.name);
  } catch (const Refusal&) {  // the others can still be told
    return *file.name;
  }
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
