/*
 * Uploads a design into a cloud folder and returns its urn. If the answer has no urn but reports
 * that the name is taken, the folder is browsed for the design of that name and its urn is
 * returned instead. When neither way gives one, the call is refused with the answer quoted.
 */
#include "bridge/packages3d/package_upload.h"

#include <algorithm>

#include "bridge/cloud/cloud.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/package_environment.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/hubs.h"
#include "core/log.h"

namespace {

constexpr int kNameIsTaken = 409;

/// The cloud lists a design with or without its extension.
std::string design_key(std::string_view name) {
  // "R1_3d.F3D" and "r1_3d" both give "r1_3d". Without the extension, find gives npos and substr
  // keeps the whole name.
  const std::string lowered = lower(name);
  return lowered.substr(0, lowered.find(".f3d"));
}

/// By the whole name: "R1_3d" is not "R1_3d_old".
std::optional<std::string> urn_of_existing(HandlerContext& context, const Json& folder, const std::string& file_name) {
  for (const Json& item : handle_aps_browse(folder, context)["data"]["items"].items()) {
    const std::string &id = item["id"].as_text(), &name = item["name"].as_text();
    // An item whose id yields no version id is passed over even if its name matches, so the value
    // returned below is never empty.
    if (!aps_first_version_id(id) || design_key(name) != design_key(file_name)) continue;
    // The log gets the last 40 characters at most; min keeps the unsigned subtraction from
    // wrapping for a shorter id.
    const std::string id_end = id.substr(id.size() - std::min<std::size_t>(id.size(), 40));
    log_line(fill("upload 409: reusing existing cloud f3d {} -> {}", {name, id_end}));
    return aps_first_version_id(id);
  }
  return std::nullopt;
}

}  // namespace

std::string upload_package(HandlerContext& context, const std::string& project_id, const std::string& folder_id,
                           const std::string& local_path, const std::string& file_name) {
  const Json folder = Json::object({{"projectId", project_id}, {"folderId", folder_id}});
  Json upload = folder;
  upload.merge(Json::object({{"localPath", local_path}, {"fileName", file_name}}));
  const Json answer = handle_aps_upload(upload, context);
  // The fields may stand under "data" or at the top of the answer.
  const Json& data = answer["data"].is_object() ? answer["data"] : answer;

  std::optional<std::string> urn = aps_first_version_id(data["itemUrn"].as_text());
  if (!urn && data["httpStatus"].as_int() == kNameIsTaken) urn = urn_of_existing(context, folder, file_name);
  if (!urn) refuse_plainly("f3d upload did not return a lineage urn: " + py_literal(data));
  return *urn;
}
