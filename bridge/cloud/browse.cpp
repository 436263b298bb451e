// The cloud one level at a time: hubs with their projects, a project's top folders,
// a folder's contents.

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_place.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"

namespace {

Json hubs_failed(const ApsResponse& answer) {
  return plain_failure("APS hubs request failed.", {{"data", Json::object({{"body", answer.body}})}});
}

Json listed(const std::string& output, Json data) {
  return Json::object({{"success", true}, {"output", output}, {"data", std::move(data)}});
}

// The failure is merged into the finished listing, not sent alone, so the reply still carries the
// level, the ids asked for and whatever rows were read.
Json not_listed(Json reply, const std::string& error) { return reply.merge(plain_failure(error)); }

// Reads the hubs first, then the projects of each hub that passes the filter. A `wanted` id that
// no hub has is no failure: the reply is a success with "0 hub(s), 0 project(s)".
Json browse_hubs(HandlerContext& context, const std::optional<std::string>& wanted) {
  const ApsResponse answer = aps_hubs(context);
  if (!answer.ok()) return hubs_failed(answer);
  std::size_t project_count = 0, failed = 0;
  Json hubs = Json::array();
  for (const Json& hub : aps_data_list(answer.body)) {
    const std::string id = hub["id"].as_text();
    // The filter stands before the request for projects, so one wanted hub doesn't cost the
    // reading of the others.
    if (wanted && *wanted != id) continue;
    Json projects = Json::array();
    const ApsList found = aps_hub_projects(context, id);
    // A hub whose projects were read only in part stays in the reply with those that were found.
    // It is counted for the output, and the reply remains a success.
    if (!found.pages.whole()) ++failed;
    for (const Json& project : found.elements)
      projects.push_back(Json::object({{"name", project["attributes"]["name"]}, {"id", project["id"]}}));
    // Counted before the next statement moves `projects` away.
    project_count += projects.size();
    hubs.push_back(
        Json::object({{"hub", hub["attributes"]["name"]}, {"hubId", id}, {"projects", std::move(projects)}}));
  }
  std::string output = fill("{} hub(s), {} project(s)", {std::to_string(hubs.size()), std::to_string(project_count)});
  if (failed > 0) output += fill("; the projects of {} hub(s) could not all be listed", {std::to_string(failed)});
  return listed(output, Json::object({{"level", "hubs"}, {"hubs", std::move(hubs)}}));
}

Json browse_folder(HandlerContext& context, const std::string& project_id, const std::string& folder_id) {
  const ApsList contents = aps_list(
      context, fill("/data/v1/projects/{}/folders/{}/contents", {aps_id(project_id), aps_id(folder_id)}), kLongPages);
  Json items = Json::array();
  for (const Json& element : contents.elements) {
    const Json& attributes = element["attributes"];
    // `displayName` wins where it is a text, and `name` stands in for it. The row gets a null name
    // when neither is one.
    const Json& name = attributes[attributes["displayName"].is_text() ? "displayName" : "name"];
    items.push_back(Json::object({{"name", name.is_text() ? name : Json()},
                                  {"type", element["type"]},
                                  {"id", element["id"]},
                                  {"projectId", project_id}}));
  }
  std::string output = std::to_string(items.size()) + " item(s)";
  // Told twice, in the output for a reader and as `more` in the data for a program. `more` is
  // absent from the data otherwise, never false.
  if (contents.pages.more) output += ", and the folder holds more";
  Json data = Json::object({{"level", "folder"}, {"projectId", project_id}, {"folderId", folder_id}, {"items", items}});
  if (contents.pages.more) data.set("more", true);
  const Json reply = listed(output, std::move(data));
  // The last page's answer decides between success and failure. If a later page fails with HTTP
  // 500, say, the reply is a failure with that status, and the items gathered until then stay in
  // its data.
  const ApsResponse& last = contents.pages.last;
  if (last.ok()) return reply;
  return not_listed(reply, fill("The folder could not be listed (HTTP {}).", {std::to_string(last.status)}));
}

/// Callers seldom know the hub of a project, so without `asked_hub` every hub is asked for it.
Json browse_project(HandlerContext& context, const std::optional<std::string>& asked_hub,
                    const std::string& project_id) {
  std::vector<std::string> hub_ids;
  if (asked_hub) {
    hub_ids = {*asked_hub};
  } else {
    const ApsResponse answer = aps_hubs(context);
    if (!answer.ok()) return hubs_failed(answer);
    for (const Json& hub : aps_data_list(answer.body)) hub_ids.push_back(hub["id"].as_text());
  }

  // With `asked_hub` there is one candidate, so a project that lives in another hub isn't found.
  const std::optional<CloudProject> project = find_cloud_project(context, hub_ids, project_id);
  // Where no hub has the project, the failure names the first candidate: the asked hub, or the
  // first one of the account, or null without hubs.
  const Json first_hub = hub_ids.empty() ? Json() : Json(hub_ids.front());
  const Json hub_id = project ? Json(project->hub_id) : first_hub;
  Json items = Json::array();
  if (project)
    for (const Json& folder : project->top_folders)
      items.push_back(Json::object({{"name", folder["attributes"]["name"]},
                                    {"type", "folder"},
                                    {"id", folder["id"]},
                                    {"projectId", project_id}}));
  const Json reply =
      listed(std::to_string(items.size()) + " top folder(s)",
             Json::object({{"level", "project"}, {"hubId", hub_id}, {"projectId", project_id}, {"items", items}}));
  return project ? reply : not_listed(reply, "The project's top folders could not be listed.");
}

// The ids given choose the level: `projectId` with `folderId` lists a folder, `projectId` alone
// the top folders, and without a project the hubs are listed.
Json browse(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const auto project_id = arg_str(args, "projectId"), folder_id = arg_str(args, "folderId");
  if (!project_id) {
    Json hubs = browse_hubs(context, arg_str(args, "hubId"));
    if (!folder_id) return hubs;
    // The request for a folder's contents needs the project's id, so a lone `folderId` can't be
    // followed. The hubs are answered instead, with a hint that says why.
    ignore_argument("folderId", *folder_id);
    hubs.set("_hint", "A folder is listed with its projectId, which stands beside it wherever folderId came from.");
    return hubs;
  }
  // An empty `folderId` counts as none and leads to the project's top folders.
  if (folder_id && !folder_id->empty()) return browse_folder(context, *project_id, *folder_id);
  return browse_project(context, arg_str(args, "hubId"), *project_id);
}

}  // namespace

Json handle_aps_browse(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<browse>, args, context);
}
