// A cloud file as a file on this machine, and the history of its versions.

#include <algorithm>
#include <functional>

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_file.h"
#include "bridge/common/refusal.h"
#include "core/answer_due.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"

namespace {

constexpr double kFetchSeconds = 300;
constexpr std::size_t kInfoVersions = 20;
constexpr int kMostHits = 50;
constexpr const char* kWhichFileHint = "Pass projectId and urn of the one that you mean.";

[[noreturn]] void fail(const std::string& error, Json data = {}) {
  Json reply = plain_failure(error);
  if (data.is_object()) reply.set("data", std::move(data));
  throw Refusal{std::move(reply)};
}

Json detail(const ApsResponse& answer) { return Json::object({{"detail", Json::array({answer.status, answer.body})}}); }

bool is_version(const std::string& id) { return contains(id, "?version=") || aps_file_id(id) != id; }

std::string latest_version(const HandlerContext& context, const CloudFile& file) {
  if (is_version(file.id)) return file.id;
  const ApsResponse answer =
      aps_get(context, fill("/data/v1/projects/{}/items/{}", {aps_id(file.project_id), url_component(file.id)}));
  const auto version = opt_text_member(answer.body["data"]["relationships"]["tip"]["data"], "id");
  if (!answer.ok() || !version) fail("Could not resolve a version.", detail(answer));
  return *version;
}

struct StoredVersion {
  std::string storage_id;
  std::optional<std::string> name;
};

StoredVersion stored_version(const HandlerContext& context, const CloudFile& file, const std::string& version) {
  const ApsResponse answer =
      aps_get(context, fill("/data/v1/projects/{}/versions/{}", {aps_id(file.project_id), url_component(version)}));
  const auto storage_id = opt_text_member(answer.body["data"]["relationships"]["storage"]["data"], "id");
  if (!answer.ok() || !storage_id) fail("Could not find storage for this version.", detail(answer));
  return {*storage_id, opt_text_member(answer.body["data"]["attributes"], "name")};
}

/// The storage service checks the address itself; the user's token doesn't go there.
std::string fetch(const HandlerContext& context, const std::string& storage_id) {
  const StorageId stored = aps_split_storage_id(storage_id);
  const ApsResponse signed_url = aps_get(context, fill("/oss/v2/buckets/{}/objects/{}/signeds3download",
                                                       {aps_id(stored.bucket), url_component(stored.object)}));
  const auto url = opt_text_member(signed_url.body, "url");
  if (signed_url.status != 200 || !url)
    fail("Could not get a download URL.",
         Json::object(
             {{"httpStatus", signed_url.status}, {"body", signed_url.error ? Json::object() : signed_url.body}}));
  HttpAnswer answer = http_get(*url, std::min(kFetchSeconds, seconds_left(context)));
  if (answer.status != 200)
    fail(fill("Download failed (HTTP {}).", {std::to_string(answer.status)}),
         Json::object({{"bytes", answer.body.size()}}));
  return std::move(answer.body);
}

Json download(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const CloudFile file = resolve_cloud_file(context, args);
  const std::string version = latest_version(context, file);
  const StoredVersion stored = stored_version(context, file, version);

  const std::filesystem::path folder =
      arg_str(args, "saveDir").value_or(path_text(context.host().home_dir() / "Downloads"));
  const auto asked_name = arg_str(args, "fileName");
  // Whoever named the file in the cloud doesn't choose its folder here.
  std::string name = local_file_name((asked_name ? asked_name : stored.name ? stored.name : file.name).value_or(""));
  if (name.empty()) name = "download.bin";
  const std::string path = path_text(folder / name);
  const std::string bytes = fetch(context, stored.storage_id);
  const KeptFile written = write_file_keeping_old(path, bytes);
  if (!written.problem.empty()) fail(fill("Could not write {}: {}", {path, written.problem}));

  const std::string size = grouped_text(static_cast<long long>(bytes.size()));
  return Json::object(
      {{"success", true},
       {"output", fill("Downloaded {} ({} bytes) to {}", {name, size, path})},
       {"data", Json::object({{"path", path},
                              {"bytes", bytes.size()},
                              {"name", name},
                              {"version", version},
                              {"backup", written.backup}})},
       {"shell", kShell},
       {"_hint", "Saved to the local machine; opening in Fusion is a separate step (fusion_aps_open)."}});
}

Json version_record(const Json& version, bool with_id) {
  Json record;
  for (const char* key :
       {"versionNumber", "lastModifiedTime", "lastModifiedUserName", "createTime", "createUserName", "storageSize"})
    record.set(key, version["attributes"][key]);
  if (with_id) record.set("id", version["id"]);
  return record;
}

struct History {
  std::string name;
  Json data;                   // {name, projectId, itemUrn, versionCount}
  std::vector<Json> versions;  // newest first
};

History history(const Json& args, HandlerContext& context, bool with_ids) {
  require_cloud_sign_in(context);
  const CloudFile file = resolve_cloud_file(context, args);
  const std::string id = aps_file_id(file.id);  // versions are listed for the file, also when one of them was named
  const std::string path = fill("/data/v1/projects/{}/items/{}/versions", {aps_id(file.project_id), url_component(id)});
  const ApsList list = aps_list(context, path, kLongPages);
  const ApsResponse& answer = list.pages.last;
  if (!answer.ok())
    fail("Could not fetch versions.",
         Json::object(
             {{"httpStatus", answer.status}, {"body", answer.error ? Json::object() : answer.body}, {"itemUrn", id}}));
  History found{file.name.value_or(id), {}, {}};
  for (const Json& version : list.elements) found.versions.push_back(version_record(version, with_ids));
  std::ranges::stable_sort(found.versions, std::greater<>(),
                           [](const Json& version) { return version["versionNumber"].as_int(); });
  found.data = Json::object(
      {{"name", found.name}, {"projectId", file.project_id}, {"itemUrn", id}, {"versionCount", found.versions.size()}});
  return found;
}

Json versions(const Json& args, HandlerContext& context) {
  History found = history(args, context, true);
  const std::string count = std::to_string(found.versions.size());
  found.data.set("versions", found.versions);
  return Json::object({{"success", true},
                       {"output", fill("{}: {} version(s)", {found.name, count})},
                       {"data", std::move(found.data)},
                       {"shell", kShell},
                       {"_hint", "Complete version history, newest-first."}});
}

Json file_info(const Json& args, HandlerContext& context) {
  History found = history(args, context, false);
  const std::string count = std::to_string(found.versions.size());
  const Json tip = found.versions.empty() ? Json::object() : found.versions.front();
  found.versions.resize(std::min(found.versions.size(), kInfoVersions));
  found.data.set("tip", tip);
  found.data.set("versions", found.versions);
  return Json::object({{"success", true},
                       {"output", fill("{}: {} version(s), last by {}",
                                       {found.name, count, text_member(tip, "lastModifiedUserName", "None")})},
                       {"data", std::move(found.data)},
                       {"shell", kShell},
                       {"_hint", "Version history newest-first; tip = current version (who/when/size)."}});
}

/// A search tells names without it, and the files of one design differ in nothing else.
std::string name_with_ending(const HandlerContext& context, const Json& hit) {
  const CloudFile file{hit["projectId"].as_text(), hit["id"].as_text(), hit["name"].as_text()};
  try {
    return stored_version(context, file, latest_version(context, file)).name.value_or(*file.name);
  } catch (const Refusal&) {  // the others can still be told
    return *file.name;
  }
}

}  // namespace

Json::Array called_so(const std::string& asked, Json::Array hits) {
  const auto is_called_so = [&](const Json& hit) {
    const std::string name = lower(hit["name"].as_text());
    return name == lower(asked) || name.substr(0, name.rfind('.')) == lower(asked);
  };
  if (std::ranges::any_of(hits, is_called_so)) std::erase_if(hits, std::not_fn(is_called_so));
  return hits;
}

CloudFile resolve_cloud_file(HandlerContext& context, const Json& args) {
  auto project_id = arg_str(args, "projectId"), id = arg_str(args, "urn"), name = arg_str(args, "name");
  const std::string query(trim(text_arg(args, "query")));
  if (!query.empty() && !(project_id && id)) {
    const Json found =
        handle_aps_search(Json::object({{"query", query}, {"limit", kMostHits}, {"projectId", project_id}}), context);
    if (found["success"].is_false()) throw Refusal{found};
    Json::Array hits = found["data"]["results"].items();
    if (hits.empty()) hits = found["data"]["fallback"]["results"].items();
    hits = called_so(query, std::move(hits));
    const auto told = [&](const Json& hit) {
      return Json::object({{"name", name_with_ending(context, hit)},
                           {"projectId", hit["projectId"]},
                           {"urn", aps_file_id(hit["id"].as_text())},
                           {"projectName", hit["projectName"]},
                           {"lastModified", hit["lastModified"]}});
    };
    const Json* hit = the_one("cloud_file", query, hits, told, kWhichFileHint);
    if (!hit) fail(fill("No cloud file matching '{}'.", {query}));
    project_id = opt_text_member(*hit, "projectId"), name = opt_text_member(*hit, "name");
    id = aps_file_id((*hit)["id"].as_text());  // the index may still know an older version
  }
  if (!project_id || !id) fail("Provide query, or projectId + urn.");
  return {*project_id, *id, name};
}

Json handle_aps_download(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<download>, args, context);
}
Json handle_aps_versions(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<versions>, args, context);
}
Json handle_aps_file_info(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<file_info>, args, context);
}
