/*
 * Settles which project and cloud folder 3D packages go to. A folder from the caller wins, unless
 * it is the top folder itself; otherwise the way leads from the top folder to the work folder and
 * on to the task's own. Missing folders are made on the way. A step that fails leaves what was
 * reached before it, at worst a project without a folder.
 */
#include "bridge/packages3d/work_folder.h"

#include "bridge/cloud/cloud.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/environment.h"

namespace {

constexpr std::size_t kLongestTaskName = 60;

/// The top folder of the installation's project; empty when there is none.
std::string default_top_folder(const HandlerContext& context) {
  // The environment variable goes before the configured root folder.
  const std::string folder = environment("ZURN_DEFAULT_FOLDER_ID");
  return folder.empty() ? context.addresses().cloud.guarded_root_folder : folder;
}

std::optional<std::string> find_or_make_subfolder(HandlerContext& context, const std::string& project_id,
                                                  const std::string& parent_id, std::string_view name) {
  // Looks before it makes, so that repeated calls come to the same folder.
  if (auto found = aps_find_subfolder(context, project_id, parent_id, name)) return found;
  const Json made = handle_aps_create_folder(
      Json::object({{"projectId", project_id}, {"parentFolderId", parent_id}, {"name", name}}), context);
  return made["success"].is_true() ? opt_text_member(made["data"], "folderId") : std::nullopt;
}

}  // namespace

std::string default_project_id() { return environment("ZURN_DEFAULT_PROJECT_ID"); }

WorkFolder mint_work_folder(HandlerContext& context, const Json& args) {
  const std::string project = text_arg(args, "projectId"), folder = text_arg(args, "folderId");
  WorkFolder work{project.empty() ? default_project_id() : project, std::nullopt};
  const std::string top = default_top_folder(context);
  // The top folder counts as no choice, even when the caller names it, so that packages still go
  // into the work folder below it.
  if (!folder.empty() && folder != top) return {work.project_id, folder};
  if (work.project_id.empty() || top.empty()) return work;

  work.folder_id = find_or_make_subfolder(context, work.project_id, top, kWorkFolderName);
  if (!work.folder_id || !arg_str(args, "task")) return work;
  const std::string task = sanitize_task_name(text_arg(args, "task"));
  // When the task's folder can't be had, the work folder stays the answer.
  if (auto of_task = find_or_make_subfolder(context, work.project_id, *work.folder_id, task)) work.folder_id = of_task;
  return work;
}

std::optional<std::string> aps_find_subfolder(HandlerContext& context, const std::string& project_id,
                                              const std::string& parent_id, std::string_view name) {
  const Json listed = handle_aps_browse(Json::object({{"projectId", project_id}, {"folderId", parent_id}}), context);
  // The listed name is trimmed but `name` is not, so it must come without blanks at its ends.
  for (const Json& item : listed["data"]["items"].items())
    if (item["type"].as_text() == "folders" && trim(item["name"].as_text()) == name) return opt_text_member(item, "id");
  return std::nullopt;
}

std::string sanitize_task_name(std::string_view task) {
  std::string name(task);
  std::erase_if(name, [](char c) { return contains(R"(<>:"/\|?*)", {&c, 1}); });
  // A folder is made without a blank at its end, and would never be found again by a name that has one.
  name = std::string(trim_end(first_chars(trim(name), kLongestTaskName)));
  return name.empty() ? "task" : name;
}
