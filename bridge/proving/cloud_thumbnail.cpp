/*
 * Finds the uploaded design of a 3D package in a project's cloud folder and tells whether its
 * thumbnail has been rendered. The handler settles which design is meant, from the caller's URN,
 * the library or a file name, and wait_for_thumbnail then resolves the folder and looks again and
 * again until the state is "ready" or the time is up. One look walks the pages of the folder
 * listing, matching by file id before name, and falls back to asking for the version by its id. No
 * result is kept between looks, so each poll repeats the requests.
 */
#include "bridge/proving/cloud_thumbnail.h"

#include <re2/re2.h>

#include <algorithm>

#include "bridge/common/library_edit.h"
#include "bridge/packages3d/work_folder.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/client.h"
#include "core/system/clock.h"

namespace {

constexpr double kPollSeconds = 10;
constexpr double kLongestWaitSeconds = 3600;   // every poll counts against the monthly cap
constexpr std::string_view kFileMark = "vf.";  // as in "urn:adsk.wipprod:fs.file:vf.1Ab2?version=3"

constexpr const char* kRenderedHint =
    "Thumbnail is RENDERED in the cloud - the Library Manager will show the real chip.";
constexpr const char* kNotRenderedHint =
    "Not rendered yet (state={}). Fusion uploads + renders asynchronously after a bind - re-call with waitSeconds:180 "
    "to poll, and treat a still-pending thumbnail as NOT proven.";

/// Letters and digits only, in lower case.
std::string name_key(std::string_view name) {
  // "SOT-23 (v2)" becomes "sot23v2". A name of punctuation alone becomes empty, which find_design
  // has to catch before it searches.
  static const RE2 others(R"([^\pL\pN]+)");
  std::string key = lower(name);
  RE2::GlobalReplace(&key, others, "");
  return key;
}

std::string without_query(std::string_view id) { return std::string(trim(id.substr(0, id.find('?')))); }

bool is_file_id(std::string_view id) { return contains(without_query(id), kFileMark); }

/// What the ids of all versions of a file have in common, such as "1Ab2".
std::string version_key(std::string_view id) {
  const std::string file = without_query(id);
  // An id without the mark comes back whole, less its query, so it can only match an id that is
  // spelled the same.
  return is_file_id(file) ? file.substr(file.rfind(kFileMark) + kFileMark.size()) : file;
}

const std::string& display_name(const Json& entry) { return entry["attributes"]["displayName"].as_text(); }

/// Null when the listing of a folder doesn't hold the design.
const Json* find_design(const Json& listing, const PackageDesign& design) {
  const std::string id = version_key(design.urn), name = name_key(design.name);
  // The whole page is searched by id before any name is tried. An empty id is skipped because it
  // would equal that of an entry without one.
  for (const Json& version : listing["included"].items())
    if (!id.empty() && version_key(version["id"].as_text()) == id) return &version;
  // Every name contains the empty key, so the first entry would pass for the design.
  if (name.empty()) return nullptr;
  // Containing the key is enough: "SOT-23" is found in an entry called "SOT23 v4". The first such
  // entry counts, versions before items.
  for (const char* list : {"included", "data"})
    for (const Json& entry : listing[list].items())
      if (entry["type"].as_text() != "folders" && contains(name_key(display_name(entry)), name)) return &entry;
  return nullptr;
}

// The id of a related thumbnail is the sign that rendering is done; without it the entry counts as
// pending.
Json thumbnail_of(const Json& entry) {
  const Json& id = entry["relationships"]["thumbnails"]["data"]["id"];
  if (id.is_text()) return Json::object({{"state", "ready"}, {"thumbnailId", id}, {"item", display_name(entry)}});
  return Json::object({{"state", "pending"},
                       {"item", display_name(entry)},
                       {"why", "version exists but Fusion's cloud has not rendered a thumbnail yet"}});
}

/// The version wherever it lies in the project; null when there is none.
Json version_by_id(HandlerContext& context, const std::string& project_id, const std::string& urn) {
  // The request needs a version, not just a file, so a URN that ends in "vf.1Ab2" is asked for as
  // "vf.1Ab2?version=1".
  const std::string version = contains(urn, "?") ? urn : urn + "?version=1";
  const ApsResponse answer =
      aps_get(context, fill("/data/v1/projects/{}/versions/{}", {aps_id(project_id), aps_id(version)}));
  // A failed request gives null, which the caller treats like a version that doesn't exist.
  return answer.ok() ? answer.body["data"] : Json();
}

Json look_for_thumbnail(HandlerContext& context, const WorkFolder& folder, const PackageDesign& design) {
  // The folder id is dereferenced here, so the caller must have made sure that there is one; it
  // may still be empty.
  if (folder.project_id.empty() || folder.folder_id->empty())
    return Json::object({{"state", "error"}, {"why", "projectId and folderId required"}});
  const std::string contents =
      fill("/data/v1/projects/{}/folders/{}/contents", {aps_id(folder.project_id), aps_id(*folder.folder_id)});
  std::optional<Json> found;
  std::size_t item_count = 0;
  // The callback returns false once the design is found, to end the walk. The item count matters
  // only when nothing was found.
  const ApsPages pages = aps_each_page(context, contents, {{"include", "versions"}}, [&](const Json& page) {
    item_count += page["data"].size();
    if (const Json* entry = find_design(page, design)) found = thumbnail_of(*entry);
    return !found;
  });
  const ApsResponse& listing = pages.last;
  // A failed page must not end in "not_found", since the design may be listed on a page that never
  // came.
  if (listing.error) return Json::object({{"state", "not_signed_in"}});
  if (!listing.ok())
    return Json::object({{"state", "error"}, {"http", listing.status}, {"why", listing.body["error"]}});
  if (found) return *found;

  // Most packages lie one level down, in the folder of a task whose name the library doesn't tell.
  if (is_file_id(design.urn))
    if (const Json version = version_by_id(context, folder.project_id, design.urn); version.is_object())
      return thumbnail_of(version);
  return Json::object({{"state", "not_found"},
                       {"searched", Json::object({{"urn", without_query(design.urn)}, {"name", design.name}})},
                       {"itemCount", item_count}});
}

/// The last 3D package that has a URN, else the first by its name.
PackageDesign design_in_library(const std::string& path) {
  const lbr::LbrElement library = read_library_tree(path);
  PackageDesign design;
  for (const lbr::LbrElement* package3d : lbr::lbr_find_all_deep(library, "package3d")) {
    const std::string urn = package3d_urn(*package3d);
    // A package without a URN is taken only while nothing else has been. Of A, B with a URN, and
    // C, A is taken first, B replaces it and C is passed over.
    if (!urn.empty() || (design.urn.empty() && design.name.empty()))
      design = bound_design(urn, lbr::lbr_name(*package3d));
  }
  return design;
}

}  // namespace

PackageDesign bound_design(const std::string& urn, const std::string& name) {
  // With the name left empty, find_design stops after comparing ids.
  return {urn, is_file_id(urn) ? "" : name};
}

Json wait_for_thumbnail(HandlerContext& context, const PackageDesign& design, const Json& place, double wait_seconds) {
  if (design.urn.empty() && design.name.empty())
    return failure("no_3d_reference", "No urn/fileName given and the .lbr carries no package3d urn.",
                   "Bind first (fusion_bind_library_3d), then check the thumbnail.");
  const WorkFolder folder = mint_work_folder(context, place);
  if (!folder.folder_id)
    return failure("no_work_folder", "Cannot resolve the upload folder to look in (APS signed in?).");

  // A negative wait becomes 0, which still gives one look; 7200 is cut to 3600.
  const double deadline = now_secs() + std::clamp(wait_seconds, 0.0, kLongestWaitSeconds);
  Json thumbnail = look_for_thumbnail(context, folder, design);
  const auto is_ready = [&] { return thumbnail["state"].as_text() == "ready"; };
  // The deadline is checked before the sleep, so a wait of 15 seconds looks at about 0, 10 and 20
  // seconds. Anything but "ready" is polled again, errors included.
  while (!is_ready() && now_secs() < deadline) {
    sleep_secs(kPollSeconds);
    thumbnail = look_for_thumbnail(context, folder, design);
  }
  return Json::object({{"success", is_ready()},
                       {"thumbnail", thumbnail},
                       {"urn", design.urn.empty() ? Json() : Json(design.urn)},
                       {"_hint", is_ready() ? kRenderedHint : fill(kNotRenderedHint, {thumbnail["state"].as_text()})}});
}

Json handle_check_3d_thumbnail(const Json& args, HandlerContext& context) {
  PackageDesign design{std::string(trim(text_arg(args, "urn"))), {}};
  // The library is read only when the caller gave no URN.
  if (const auto library = arg_path(args, "libraryPath"); library && design.urn.empty())
    design = design_in_library(*library);
  // A given file name replaces the one from the library. It is also set beside a URN, and then
  // serves as the second way to find the design.
  if (!text_arg(args, "fileName").empty()) design.name = text_arg(args, "fileName");
  return wait_for_thumbnail(context, design, args, number_arg(args, "waitSeconds"));
}
