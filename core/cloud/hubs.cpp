/*
 * Asks the cloud for hubs, projects and top folders, and turns the ids of files and of their
 * versions into each other. Top folders are kept in one file per project, and the cloud is asked
 * again when that file is too old or of no use. The ids are converted by exchanging a mark within
 * the text, without a request.
 */
#include "core/cloud/hubs.h"

#include <cctype>

#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/system/files.h"

namespace fs = std::filesystem;

namespace {

constexpr double kFoldersStayFresh = 6 * 3600;
constexpr std::string_view kFileMark = "dm.lineage:", kVersionMark = "fs.file:vf.";

// The id becomes a file name, so other characters are dropped, slashes among them: "b.12:3/4"
// gives "b.1234.json".
fs::path folders_file(const HandlerContext& context, std::string_view project_id) {
  std::string name;
  for (const char c : project_id)
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '.' || c == '_') name += c;
  return aps_dir(context) / "topfolders" / (name + ".json");
}

}  // namespace

ApsResponse aps_hubs(const HandlerContext& context) { return aps_get(context, "/project/v1/hubs"); }

ApsList aps_hub_projects(const HandlerContext& context, std::string_view hub_id) {
  return aps_list(context, fill("/project/v1/hubs/{}/projects", {aps_id(hub_id)}));
}

std::optional<std::vector<Json>> aps_top_folders(const HandlerContext& context, std::string_view hub_id,
                                                 std::string_view project_id) {
  const fs::path kept = folders_file(context, project_id);
  const auto age = seconds_since_change(kept);
  // An unknown age counts as too old. Empty lists are neither kept nor believed, so a project's
  // first folder shows up without a wait of six hours.
  if (age && *age < kFoldersStayFresh)
    if (const Json folders = read_json_file(kept).value_or(Json()); folders.is_array() && !folders.empty())
      return folders.items();

  const ApsResponse answer =
      aps_get(context, fill("/project/v1/hubs/{}/projects/{}/topFolders", {aps_id(hub_id), aps_id(project_id)}));
  if (!answer.ok()) return std::nullopt;
  std::vector<Json> folders = aps_data_list(answer.body);
  // Without the kept list the next search only asks again, so a failure to write it doesn't matter.
  if (!folders.empty()) static_cast<void>(write_private_file(kept, json_text(folders)));
  return folders;
}

std::string aps_attr_str(const Json& item, std::string_view key) { return item["attributes"][key].as_text(); }

std::string aps_file_id(const std::string& id) {
  const std::string own = id.substr(0, id.find('?'));
  // The query is cut off only where the version mark is found; any other id goes back whole, with
  // its "?".
  return contains(own, kVersionMark) ? replace_all(own, kVersionMark, kFileMark) : id;
}

std::optional<std::string> aps_version_id(std::string_view file_id, std::string_view number) {
  if (!contains(file_id, kFileMark)) return std::nullopt;
  return fill("{}?version={}", {replace_all(file_id, kFileMark, kVersionMark), number});
}

std::optional<std::string> aps_first_version_id(std::string_view file_id) { return aps_version_id(file_id, "1"); }
