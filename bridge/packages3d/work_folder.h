// Where in the cloud the 3D packages go that this program makes: into a folder of its
// own, never loose into the top folder of a project that many share.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

inline constexpr const char* kWorkFolderName = "Zurn AI Workspace";

struct WorkFolder {
  std::string project_id;                // empty when neither the caller nor the settings name one
  std::optional<std::string> folder_id;  // nothing when none could be found or made
};

/// The installation's project, ZURN_DEFAULT_PROJECT_ID; empty when there is none.
std::string default_project_id();

/// args.projectId and args.folderId, or else the work folder in the installation's project
/// and in it the folder of args.task, which are made when missing. Never fails.
WorkFolder mint_work_folder(HandlerContext& context, const Json& args);

/// The id of the folder of exactly that name in a folder.
std::optional<std::string> aps_find_subfolder(HandlerContext& context, const std::string& project_id,
                                              const std::string& parent_id, std::string_view name);

/// A task's text as the name of a cloud folder; "task" when nothing is left of it.
std::string sanitize_task_name(std::string_view task);
