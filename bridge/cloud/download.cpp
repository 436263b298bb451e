// A cloud file as a file on this machine, and the history of its versions.

#include <algorithm>
#include <functional>

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_file.h"
#include "bridge/common/refusal.h"
#include "core/answer_due.h"
#include "core/base/arguments.h"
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

// Brings a cloud file's bytes to the local disk and lists the file's versions. Each verb first
// requires a sign-in, then resolves its arguments to a CloudFile, and leaves by a refusal when a
// step fails. A download goes on from the file to a version, from there to a storage id, and then
// to a signed address that gives the bytes. The two history verbs share one method that fetches
// and sorts the versions, and differ in how much of the result they show. The handlers at the end
// run these verbs through run_signed_in.
constexpr double kFetchSeconds = 300;
// Limits the list in file_info; the versions verb shows the whole history.
constexpr std::size_t kInfoVersions = 20;

/// The file's bytes.
std::string fetch(const HandlerContext& context, const std::string& storage_id) {
  // The storage id holds both bucket and object, which the address needs apart. The object's name
  // is encoded as one component, so that a slash in it can't split the path.
  const StorageId stored = aps_split_storage_id(storage_id);
  const ApsResponse signed_url = aps_get(context, fill("/oss/v2/buckets/{}/objects/{}/signeds3download",
                                                       {aps_id(stored.bucket), url_component(stored.object)}));
  // A 200 without an address is refused as well, since there would be nothing to fetch.
  const auto url = opt_text_member(signed_url.body, "url");
  if (signed_url.status != 200 || !url)
    refuse_cloud_answer(
        "Could not get a download URL.",
        {{"httpStatus", signed_url.status}, {"body", signed_url.error ? Json::object() : signed_url.body}});
  // The storage service checks the address itself; the user's token doesn't go there.
  HttpAnswer answer = http_get(*url, std::min(kFetchSeconds, seconds_left(context)));
  if (answer.status != 200)
    refuse_cloud_answer(fill("Download failed (HTTP {}).", {std::to_string(answer.status)}),
                        {{"bytes", answer.body.size()}});
  // A member of a local variable isn't moved on return by itself; without the move the whole file
  // would be copied.
  return std::move(answer.body);
}

/// A sentence for who has asked for a design and got one of its files; empty for all others.
std::string other_files_of_design(const std::string& query, const std::string& name) {
  // "Pump.fsch" splits into "Pump" and ".fsch". A name without a dot has an empty ending and gets
  // no sentence. The query "pump" gets one, while "pump.fsch" doesn't, because it asked for just
  // this file.
  const std::string design = name.substr(0, name.rfind('.')), ending = name.substr(design.size());
  const bool is_part_of_design = ending == ".fprj" || ending == ".fsch" || ending == ".fbrd";
  if (!is_part_of_design || query.empty() || lower(query).ends_with(ending)) return {};
  return fill(
      " A design is several files, and this is the one that was saved last: query {}.fsch or {}.fbrd gets its "
      "schematic or its board.",
      {design, design});
}

/// The file that the arguments mean, at the version of which they tell the id or the number.
CloudFile resolve_version(const Json& args, HandlerContext& context) {
  // versionId may be a full urn or a version's number. A urn takes the place of the `urn` argument
  // in a copy of the arguments, so it decides which file is resolved. A number is applied to the
  // file that the other arguments name.
  const std::string version = text_arg(args, "versionId");
  if (version.starts_with("urn:"))
    return resolve_cloud_file(context, Json(args).merge(Json::object({{"urn", version}})));
  CloudFile file = resolve_cloud_file(context, args);
  // The resolved id may already name a version, so it is first reduced to the file's id and then
  // joined with the number. If no version id can be made of the two, the resolved id stays.
  if (!version.empty()) file.id = aps_version_id(aps_file_id(file.id), version).value_or(file.id);
  return file;
}

// The bytes are fetched in full before the disk is touched, so a failed download leaves a file of
// the same name as it was.
Json download(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const CloudFile file = resolve_version(args, context);
  const std::string version = latest_version(context, file);
  const StoredVersion stored = stored_version(context, file, version);

  // Without saveDir the file goes to Downloads in the user's home folder.
  const std::filesystem::path folder =
      arg_str(args, "saveDir").value_or(path_text(context.host().home_dir() / "Downloads"));
  const auto asked_name = arg_str(args, "fileName");
  // Whoever named the file in the cloud doesn't choose its folder here.
  std::string name = local_file_name((asked_name ? asked_name : stored.name ? stored.name : file.name).value_or(""));
  // Reached when no source gave a name, or when nothing was left of it as a local name. An empty
  // name would make the path that of the folder itself.
  if (name.empty()) name = "download.bin";
  const std::string path = path_text(folder / name);
  const std::string bytes = fetch(context, stored.storage_id);
  // An earlier file at this path is kept; the answer passes on what the write tells about it as
  // `backup`.
  const KeptFile written = write_file_keeping_old(path, bytes);
  if (!written.problem.empty()) refuse_plainly(fill("Could not write {}: {}", {path, written.problem}));

  const std::string size = grouped_text(static_cast<long long>(bytes.size()));
  Json data = Json::object(
      {{"path", path}, {"bytes", bytes.size()}, {"name", name}, {"version", version}, {"backup", written.backup}});
  if (!file.also_found.empty()) data.set("alsoFound", file.also_found);
  return Json::object({{"success", true},
                       {"output", fill("Downloaded {} ({} bytes) to {}", {name, size, path})},
                       {"data", std::move(data)},
                       {"shell", kShell},
                       {"_hint", "Saved to the local machine; opening in Fusion is a separate step (fusion_aps_open)." +
                                     other_files_of_design(text_arg(args, "query"), name)}});
}

// Picks the attributes that an answer shows. versionNumber has to stay among them, because history
// sorts the finished records by it.
Json version_record(const Json& version) {
  Json record;
  for (const char* key :
       {"versionNumber", "lastModifiedTime", "lastModifiedUserName", "createTime", "createUserName", "storageSize"})
    record.set(key, version["attributes"][key]);
  return record;
}

// What both history verbs start from. `data` doesn't hold the versions yet: each verb adds them
// itself, in full or shortened.
struct History {
  std::string name;
  Json data;                   // {name, projectId, itemUrn, versionCount}, and `alsoFound` where there is any
  std::vector<Json> versions;  // newest first
};

// Refuses instead of returning a partial history. with_ids adds to each record the version's id
// and its project, which a caller needs to name one version in a later call.
History history(const Json& args, HandlerContext& context, bool with_ids = false) {
  require_cloud_sign_in(context);
  const CloudFile file = resolve_cloud_file(context, args);
  const std::string id = aps_file_id(file.id);  // versions are listed for the file, also when one of them was named
  const std::string path = fill("/data/v1/projects/{}/items/{}/versions", {aps_id(file.project_id), url_component(id)});
  const ApsList list = aps_list(context, path, kLongPages);
  // If the last page failed, the whole list is refused, even when earlier pages brought versions,
  // for a shortened history would look like a complete one.
  const ApsResponse& answer = list.pages.last;
  if (!answer.ok())
    refuse_cloud_answer(
        "Could not fetch versions.",
        {{"httpStatus", answer.status}, {"body", answer.error ? Json::object() : answer.body}, {"itemUrn", id}});
  // Without a known name the file's id stands in, so the output still says which file is meant.
  History found{file.name.value_or(id), {}, {}};
  for (const Json& version : list.elements) {
    Json& record = found.versions.emplace_back(version_record(version));
    if (with_ids) record.merge(Json::object({{"id", version["id"]}, {"projectId", file.project_id}}));
  }
  // Sorted by number, highest first: 1, 3, 2 becomes 3, 2, 1. file_info relies on this when it
  // takes the front record as the current version.
  std::ranges::stable_sort(found.versions, std::greater<>(),
                           [](const Json& version) { return version["versionNumber"].as_int(); });
  // Counted here, before file_info shortens the list, so versionCount tells the full number.
  found.data = Json::object(
      {{"name", found.name}, {"projectId", file.project_id}, {"itemUrn", id}, {"versionCount", found.versions.size()}});
  if (!file.also_found.empty()) found.data.set("alsoFound", file.also_found);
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
  History found = history(args, context);
  // The count is taken before the list is cut: of 35 versions the output tells 35 and the list
  // holds 20.
  const std::string count = std::to_string(found.versions.size());
  // A file without versions gets an empty tip, and the output then names "None" as the last user.
  const Json tip = found.versions.empty() ? Json::object() : found.versions.front();
  // The minimum keeps resize from growing a short list, which would fill it up with empty records.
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

}  // namespace

// The three handlers differ only in the verb they pass. run_signed_in turns place words into ids
// beforehand, and afterwards replaces a failure that came from a lost sign-in.
Json handle_aps_download(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<download>, args, context);
}
Json handle_aps_versions(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<versions>, args, context);
}
Json handle_aps_file_info(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<file_info>, args, context);
}
