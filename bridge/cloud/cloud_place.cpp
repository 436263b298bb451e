/*
 * Turns the words that callers post for hubs, projects and folders into the cloud's ids, and a
 * folder's id back into its path. with_place_ids first reduces whole rows to words, then lets the
 * folder supply a missing project, and only then looks up hub, project and folders, because a
 * folder can only be sought within a known project. Folder paths are walked downwards from the top
 * folders that find_cloud_project yields; cloud_folder_path climbs from parent to parent until it
 * meets one of those same top folders.
 */
#include "bridge/cloud/cloud_place.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"

namespace {

constexpr const char* kWhichId = "Pass the id of the one that you mean in place of its name.";
constexpr const char* kNoFolderHint = "fusion_aps_browse {projectId, folderId} lists what is there.";
// Bounds the climb in cloud_folder_path, where each step is a request. The top folder must be
// among the first 30 ids, so a folder may lie at most 29 levels below it.
constexpr int kDeepest = 30;

/// Of a hub or a project.
bool is_id(const std::string& word) {
  // The whole word must match, with at least eight characters after the dot, so "v.2" is still
  // looked up as a name.
  static const RE2 id(R"([a-z]\.[\w=+/-]{8,})");  // "a.", and the rest in base64
  return RE2::FullMatch(word, id);
}

std::vector<std::string> hub_ids(const HandlerContext& context) {
  std::vector<std::string> ids;
  for (const Json& hub : aps_data_list(aps_hubs(context).body)) ids.push_back(hub["id"].as_text());
  return ids;
}

/// With another letter case or blanks round it only where none is called exactly so.
Json::Array with_name(const std::vector<Json>& elements, const std::string& name) {
  // `similar` takes the exact ones too, but counts only when `exact` is empty. With "Boards" and
  // "boards" present, "Boards" finds one and "BOARDS" finds both.
  Json::Array exact, similar;
  for (const Json& element : elements) {
    const std::string its_name = aps_attr_str(element, "name");
    if (its_name == name) exact.push_back(element);
    if (lower(trim(its_name)) == lower(trim(name))) similar.push_back(element);
  }
  return exact.empty() ? similar : exact;
}

/// The id of the one with that name; the word itself without one.
std::string id_of(const std::string& word, std::string_view kind, const std::vector<Json>& elements) {
  const auto row = [](const Json& element) {
    return Json::object({{"id", element["id"]}, {"name", aps_attr_str(element, "name")}});
  };
  const Json::Array named = with_name(elements, word);
  const Json* found = the_one(kind, word, named, row, kWhichId);
  return found ? (*found)["id"].as_text() : word;
}

std::string hub_id_of(const HandlerContext& context, const std::string& word) {
  // An empty word or an id is returned at once, which spares the request for the hubs.
  return word.empty() || is_id(word) ? word : id_of(word, "cloud_hub", aps_data_list(aps_hubs(context).body));
}

std::string project_id_of(const HandlerContext& context, const std::string& word) {
  if (word.empty() || is_id(word)) return word;
  std::vector<Json> projects;
  // All hubs' projects are gathered before names are compared, so a name that two hubs share is
  // noticed as ambiguous.
  for (const std::string& hub : hub_ids(context))
    for (const Json& project : aps_hub_projects(context, hub).elements) projects.push_back(project);
  return id_of(word, "cloud_project", projects);
}

/// The folder at that path below one of these; empty without one.
std::string folder_below(const HandlerContext& context, const std::string& project_id, const Json::Array& folders,
                         std::span<const std::string> path) {
  // Each call settles one step of the path. Several folders may fit a step, so when nothing is
  // found below one, its next sibling is tried.
  for (const Json& folder : folders) {
    const std::string id = folder["id"].as_text();
    // No steps are left, so this folder is the one sought. The check also guarantees that
    // path.front() below has an element.
    if (path.empty()) return id;
    std::vector<Json> inside =
        aps_list(context, fill("/data/v1/projects/{}/folders/{}/contents", {aps_id(project_id), aps_id(id)}),
                 kLongPages)
            .elements;
    // A folder's contents include files, and one named like the step must not be taken for it.
    std::erase_if(inside, [](const Json& element) { return element["type"] != Json("folders"); });
    const std::string found = folder_below(context, project_id, with_name(inside, path.front()), path.subspan(1));
    if (!found.empty()) return found;
  }
  return {};
}

std::vector<std::string> steps_of(const std::string& path) {
  std::vector<std::string> steps;
  for (const std::string& step : split(replace_all(path, "\\", "/"), "/"))
    if (const std::string name(trim(step)); !name.empty()) steps.push_back(name);
  return steps;
}

/// A path may begin with the name of its project, which a project's top folder has as well.
std::string folder_id_of(const HandlerContext& context, const std::string& project_id, const std::string& word) {
  const std::vector<std::string> path = steps_of(word);
  if (path.empty() || word.starts_with("urn:")) return word;
  const std::optional<CloudProject> project = find_cloud_project(context, hub_ids(context), project_id);
  // Without the project's top folders there is nowhere to start, so the word stays as posted.
  if (!project) return word;
  const Json::Array& tops = project->top_folders;
  // The first step is sought inside the top folders, and only if that fails is it matched with a
  // top folder itself. For "Boards/2026" the second try takes "Boards" as the top and seeks just
  // "2026"; "Boards" alone then gives the top folder's id.
  std::string found = folder_below(context, project_id, tops, path);
  if (found.empty())
    found = folder_below(context, project_id, with_name(tops, path.front()), std::span(path).subspan(1));
  if (found.empty()) refuse("folder_not_found", fill("The project has no folder '{}'.", {word}), kNoFolderHint);
  return found;
}

/// Callers also post a thing's whole row in place of its word. The project stands in it, too.
Json with_words_of_rows(Json args) {
  struct Words {
    const char* key;
    std::initializer_list<std::string_view> names;
  };
  // The specific names stand before the plain `id`, which in a file's or folder's row is its own
  // id and not the project's.
  const Words words[] = {
      {"urn", {"fileId", "versionId", "itemUrn", "urn", "id"}},
      {"folderId", {"folderId", "id", "folder"}},
      {"parentFolderId", {"folderId", "id", "folder"}},
      {"projectId", {"projectId", "id", "project", "name"}},
      {"hubId", {"hubId", "id", "hub", "name"}},
  };
  for (const auto& [key, names] : words) {
    // A copy, because `args` is changed while the row is still being read.
    const Json row = args[key];
    if (!row.is_object()) continue;
    if (const auto word = opt_text_member(row, names)) args.set(key, *word);
    // A project that was posted itself is kept; the row only fills the gap.
    if (const auto project = opt_text_member(row, {"projectId", "project"}); project && args["projectId"].is_null())
      args.set("projectId", *project);
  }
  return args;
}

/// Rows of projects and hubs call their id `id`, as those of folders do, and a folder's path may begin with its
/// project: without a project, the folder tells it.
Json with_project_of_folder(Json args, const HandlerContext& context) {
  const std::string folder = text_arg(args, "folderId");
  const std::vector<std::string> path = steps_of(folder);
  if (path.empty() || folder.starts_with("urn:") || !text_arg(args, "projectId").empty()) return args;
  const bool is_place = is_id(folder);
  // Hub and project ids have the same form, so only the list of hubs tells them apart.
  const bool is_hub = is_place && std::ranges::count(hub_ids(context), folder) > 0;
  const std::string project = is_place ? folder : project_id_of(context, path.front());
  // project_id_of returns the word itself when no project has that name, and then nothing is set.
  if (is_id(project)) args.set(is_hub ? "hubId" : "projectId", project);
  // The id named a hub or project; left here, it would be sought as a folder's path.
  if (is_place) args.erase("folderId");
  return args;
}

}  // namespace

std::optional<CloudProject> find_cloud_project(const HandlerContext& context, const std::vector<std::string>& hub_ids,
                                               const std::string& project_id) {
  // The hubs are asked in the order given, and the first that yields top folders ends the search.
  for (const std::string& hub : hub_ids)
    if (auto folders = aps_top_folders(context, hub, project_id)) return CloudProject{hub, *std::move(folders)};
  return std::nullopt;
}

Json with_place_ids(const Json& posted, const HandlerContext& context) {
  const Json args = with_project_of_folder(with_words_of_rows(posted), context);
  Json with_ids = args;
  if (const std::string hub = hub_id_of(context, text_arg(args, "hubId")); !hub.empty()) with_ids.set("hubId", hub);
  const std::string project = project_id_of(context, text_arg(args, "projectId"));
  // Folder words stay untouched without a project, as their lookup needs its id.
  if (project.empty()) return with_ids;
  with_ids.set("projectId", project);
  for (const char* key : {"folderId", "parentFolderId"})
    if (const auto folder = arg_str(args, key)) with_ids.set(key, folder_id_of(context, project, *folder));
  return with_ids;
}

Json cloud_folder_path(const HandlerContext& context, const std::string& project_id, std::string folder_id) {
  const std::optional<CloudProject> project = find_cloud_project(context, hub_ids(context), project_id);
  std::string path;
  for (int depth = 0; depth < kDeepest && !folder_id.empty(); ++depth) {
    const auto is_top = [&](const Json& top) { return top["id"] == Json(folder_id); };
    // The top folder's own name is left out, so the top folder itself gives an empty path, which
    // differs from null.
    if (project && std::ranges::any_of(project->top_folders, is_top)) return path;
    const ApsResponse answer =
        aps_get(context, fill("/data/v1/projects/{}/folders/{}", {aps_id(project_id), aps_id(folder_id)}));
    const Json& folder = answer.body["data"];
    if (!answer.ok()) break;
    // Built from the end: "2026" first, then "Boards/2026".
    path = aps_attr_str(folder, "name") + (path.empty() ? "" : "/") + path;
    folder_id = text_member(folder["relationships"]["parent"]["data"], "id");
  }
  return {};  // a part of the way would name another folder
}
