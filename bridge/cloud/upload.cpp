// A local file as a new cloud file, and new folders to put files into.

#include "bridge/cloud/cloud.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/http.h"

namespace {

// Ten minutes, because a single PUT carries the whole file, however large it is.
constexpr double kPutSeconds = 600;
// Goes only with a failed storage reservation, the first write of an upload. create_folder has a
// longer hint of its own, since its 409 needs explaining too.
constexpr const char* kScopeHint = "HTTP 403 = sign-in lacks data:write/data:create - fusion_aps_signin again.";

/// {"data": {"type", "id"}}
Json link_to(const char* type, const std::string& id) {
  // The form in which a relationship names another resource: link_to("folders", "F") gives
  // {"data": {"type": "folders", "id": "F"}}.
  return Json::object({{"data", Json::object({{"type", type}, {"id", id}})}});
}

Json extension(const char* type) { return Json::object({{"type", type}, {"version", "1.0"}}); }

// The JSON:API envelope around every body that is posted to /data/v1 here. Further top-level
// members, such as "included", are set on the result and not inside `data`.
Json request_body(Json data) {
  return Json::object({{"jsonapi", Json::object({{"version", "1.0"}})}, {"data", std::move(data)}});
}

Json storage_body(const std::string& name, const std::string& folder_id) {
  // The reservation already names the target folder, although the file shows up there only once
  // upload has posted the item.
  return request_body(Json::object({{"type", "objects"},
                                    {"attributes", Json::object({{"name", name}})},
                                    {"relationships", Json::object({{"target", link_to("folders", folder_id)}})}}));
}

Json item_body(const std::string& name, const std::string& folder_id, const std::string& storage_id) {
  // The item and its first version are made together and refer to each other.
  constexpr const char* kVersion = "1";
  // "tip" points to a version that doesn't exist yet. Its id "1" is valid only inside this request
  // and has to equal the "id" of the entry in "included", or the link leads nowhere.
  Json body = request_body(Json::object(
      {{"type", "items"},
       {"attributes", Json::object({{"displayName", name}, {"extension", extension("items:autodesk.core:File")}})},
       {"relationships",
        Json::object({{"tip", link_to("versions", kVersion)}, {"parent", link_to("folders", folder_id)}})}}));
  // "included" stands beside "data", so it can only be set once request_body has built the
  // envelope. The version is what links to the stored bytes; the item itself knows just its folder
  // and its tip.
  body.set("included",
           Json::array({Json::object(
               {{"type", "versions"},
                {"id", kVersion},
                {"attributes", Json::object({{"name", name}, {"extension", extension("versions:autodesk.core:File")}})},
                {"relationships", Json::object({{"storage", link_to("objects", storage_id)}})}})}));
  return body;
}

Json folder_body(const std::string& name, const std::string& parent_id) {
  return request_body(Json::object(
      {{"type", "folders"},
       {"attributes", Json::object({{"name", name}, {"extension", extension("folders:autodesk.core:Folder")}})},
       {"relationships", Json::object({{"parent", link_to("folders", parent_id)}})}}));
}

// Ends the verb by throwing, so callers go on below the check without a return. The cloud's status
// and body travel in the reply, because the short error text alone doesn't tell what was wrong.
[[noreturn]] void fail(const std::string& error, const ApsResponse& answer, const char* hint = nullptr) {
  Json reply = plain_failure(
      error, {{"data", Json::object({{"httpStatus", answer.status}, {"body", answer.body}})}, {"shell", kShell}});
  if (hint) reply.set("_hint", hint);
  throw Refusal{std::move(reply)};
}

/// Stores the bytes where the cloud has reserved room for them.
void put_bytes(const HandlerContext& context, const std::string& storage_id, std::string bytes) {
  // Bucket and object name are separate parts of the path, so each is encoded by itself before it
  // is filled in.
  const StorageId stored = aps_split_storage_id(storage_id);
  const std::string path =
      fill("/oss/v2/buckets/{}/objects/{}/signeds3upload", {aps_id(stored.bucket), url_component(stored.object)});
  // Three calls make one upload: this GET answers an address and an upload key, the PUT sends the
  // bytes to that address, and a POST to the same path with the key completes it. Until the last
  // one the object doesn't count as uploaded.
  const ApsResponse target = aps_get(context, path);
  const auto key = opt_text_member(target.body, "uploadKey");
  // The status isn't looked at: what counts is whether both the key and the first address are
  // there. An error answer without them ends here too, with its status and body in the reply.
  if (!key || !target.body["urls"][0].is_text()) fail("Could not get an upload URL.", target);

  // The storage service checks the address itself; the user's token doesn't go there.
  HttpRequest put;
  put.method = "PUT";
  put.url = target.body["urls"][0].as_text();
  put.headers = {{"Content-Type", "application/octet-stream"}};
  // Moved, like the argument in upload, so that a large file isn't held in memory several times.
  put.body = std::move(bytes);
  put.timeout_seconds = kPutSeconds;
  // This answer comes from the storage service and not from the cloud's own interface, so only its
  // status is told and `fail` isn't used.
  const int status = http_request(put).status;
  if (status != 200 && status != 201) refuse_plainly(fill("S3 upload PUT failed (HTTP {}).", {std::to_string(status)}));

  // The key from the first answer tells the cloud which upload is complete; the address of the PUT
  // plays no part any more.
  ApsRequest completion;
  completion.method = "POST";
  completion.target = path;
  completion.body = Json::object({{"uploadKey", *key}});
  completion.content_type = "application/json";
  const ApsResponse completed = aps_request(context, completion);
  // 202 counts as well: the cloud has accepted the completion.
  if (completed.status < 200 || completed.status > 202) fail("Upload completion failed.", completed);
}

// Returned and not thrown, with an errorCode of its own, so that a caller can tell this rule from
// a failed upload. The hint names the ways that remain.
Json refused_root() {
  return Json::object(
      {{"success", false},
       {"errorCode", "refused_root_upload"},
       {"shell", kShell},
       {"error",
        "REFUSED: that folderId is a shared project ROOT - the bridge never writes loose files there (it clutters the "
        "team's cloud)."},
       {"_hint",
        "Create/choose a real subfolder first (fusion_aps_create_folder under an 'Zurn AI Workspace' folder), or just "
        "call fusion_make_3d_package / fusion_build_library_3d, which now default to a non-root workspace folder. See "
        "the fusion-cloud-hygiene skill."}});
}

// Everything that can be checked locally comes before the first post, so a missing argument, the
// guarded folder or an unreadable file leaves nothing behind in the cloud. After that the order is
// fixed: reserve storage, put the bytes, create the item that refers to them.
Json upload(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const std::string project_id = text_arg(args, "projectId"), folder_id = text_arg(args, "folderId"),
                    local_path = text_arg(args, "localPath");
  if (project_id.empty() || folder_id.empty() || local_path.empty())
    refuse_plainly("Provide projectId, folderId, localPath.");
  if (folder_id == context.addresses().cloud.guarded_root_folder) return refused_root();
  FileText file = read_file(local_path);
  if (!file) refuse_plainly("Local file not found: " + local_path);
  // With slashes only, one rfind finds the last part: "C:\parts\arm.step" becomes "arm.step".
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole text is the name.
  const std::string from_path = replace_all(local_path, "\\", "/");
  const std::string name = arg_str(args, "fileName").value_or(to_utf8(from_path.substr(from_path.rfind('/') + 1)));
  // Taken now, because the text is moved away into put_bytes and the reply still needs its size.
  const std::size_t size = file.text.size();

  const std::string project = "/data/v1/projects/" + aps_id(project_id);
  const ApsResponse storage = aps_post(context, project + "/storage", storage_body(name, folder_id));
  if (!storage.created()) fail("Storage reservation failed.", storage, kScopeHint);
  // Needed twice: put_bytes splits it into bucket and object, and item_body links the version to
  // it.
  const std::string storage_id = storage.body["data"]["id"].as_text();
  put_bytes(context, storage_id, std::move(file.text));
  // Comes last, so a transfer that failed never appears in the folder as a file.
  const ApsResponse item = aps_post(context, project + "/items", item_body(name, folder_id, storage_id));
  if (!item.created()) fail("Create item failed (this verb uploads NEW files; the name may already exist).", item);

  return Json::object({{"success", true},
                       {"output", fill("Uploaded '{}' ({} bytes) as a new cloud file.",
                                       {name, grouped_text(static_cast<long long>(size))})},
                       {"data", Json::object({{"itemUrn", item.body["data"]["id"]},
                                              {"name", name},
                                              {"bytes", size},
                                              {"projectId", project_id},
                                              {"folderId", folder_id}})}});
}

Json create_folder(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const std::string project_id = text_arg(args, "projectId");
  // parentFolderId wins when both are texts. The guarded root isn't refused here, unlike in
  // upload: refused_root sends callers to this verb to make a subfolder.
  const std::string parent_id = arg_str(args, {"parentFolderId", "folderId"}).value_or("");
  // Trimmed before the check, so a name of blanks counts as none.
  const std::string name(trim(text_arg(args, "name")));
  if (project_id.empty() || parent_id.empty() || name.empty())
    refuse_plainly("Provide projectId, parentFolderId, name.");
  const ApsResponse answer =
      aps_post(context, fill("/data/v1/projects/{}/folders", {aps_id(project_id)}), folder_body(name, parent_id));
  if (!answer.created())
    fail("Create folder failed.", answer,
         "HTTP 403 = sign-in lacks data:write/data:create (fusion_aps_signin again). 409 = a folder with that name "
         "already exists here.");
  return Json::object(
      {{"success", true},
       {"output", fill("Created folder '{}'", {name})},
       {"data", Json::object({{"folderId", answer.body["data"]["id"]}, {"name", name}, {"projectId", project_id}})}});
}

}  // namespace

Json handle_aps_upload(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<upload>, args, context);
}
Json handle_aps_create_folder(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<create_folder>, args, context);
}
