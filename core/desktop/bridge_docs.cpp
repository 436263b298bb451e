/*
 * Keeps a stored list of names in step with the scratch documents that are open.
 * refresh_bridge_docs asks the add-in what is open, and bridge_docs_follow works out the new list
 * and writes it only if it differs. Document names are reduced by bridge_doc_key before they are
 * compared with the list.
 */
#include "core/desktop/bridge_docs.h"

#include <algorithm>
#include <array>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/open_documents.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kPreference = "bridgeDocs";
constexpr std::size_t kRemembered = 24;
constexpr std::size_t kShortestKey = 3;
constexpr double kRefreshSeconds = 3;

constexpr std::array<std::string_view, 16> kDesignFiles = {".lbr", ".flbr", ".sch",  ".fsch", ".brd",  ".fbrd",
                                                           ".f3d", ".f3z",  ".step", ".stp",  ".iges", ".igs",
                                                           ".sat", ".smt",  ".stl",  ".dxf"};

std::string without_design_extension(const std::string& name) {
  // The comparison is exact, so the name must be in lower case already. One extension goes at
  // most: "arm.f3d.step" becomes "arm.f3d", and a name that is just ".stl" stays.
  for (const std::string_view extension : kDesignFiles)
    if (name.size() > extension.size() && name.ends_with(extension))
      return name.substr(0, name.size() - extension.size());
  return name;
}

Json::Array listed_names(const Json& listed, const Json::Array& open_documents) {
  Json::Array open, names;
  for (const Json& document : open_documents) {
    const std::string key = bridge_doc_key(without_change_mark(document["name"].as_text()));
    // Fusion calls every new document "Untitled", the user's too.
    const bool has_own_name = key.size() >= kShortestKey && !key.starts_with("untitled");
    if (has_own_name && is_bridge_made(document) && document["asOpened"].is_true()) open.push_back(key);
  }
  const auto take = [&](const Json& name) {
    if (std::ranges::count(open, name) > 0 && std::ranges::count(names, name) == 0) names.push_back(name);
  };
  std::ranges::for_each(listed.items(), take);  // a name keeps its place
  std::ranges::for_each(open, take);
  // New names join at the end, so the longest listed go first: of 26 names the first two are
  // dropped.
  if (names.size() > kRemembered) names.erase(names.begin(), names.end() - kRemembered);
  return names;
}

}  // namespace

std::string bridge_doc_key(std::string_view name_or_path) {
  const std::string path = replace_all(name_or_path, "\\", "/");
  // Without a slash rfind gives npos, and adding 1 wraps it to 0, which takes the whole name.
  const std::string last = lower(path.substr(path.rfind('/') + 1));
  // A name without a file's extension is no path: it stays whole, slashes too.
  const std::string stem = without_design_extension(last);
  // "C:\Work\Arm.F3D" gives "arm", while "Valve 1/2" has no such extension and gives "valve 1/2"
  // instead of "2".
  return std::string(trim(stem == last ? lower(name_or_path) : stem));
}

void bridge_docs_follow(const std::filesystem::path& settings_dir, const Json::Array& open_documents) {
  const Json listed = prefs_get(settings_dir, kPreference).value_or(Json());
  // The change below starts from the list that prefs_change hands over, not from this earlier
  // reading.
  if (listed_names(listed, open_documents) == listed.items()) return;
  // A list that can't be written misleads nobody who discards.
  (void)prefs_change(settings_dir, kPreference, [&](Json& list) { list = listed_names(list, open_documents); });
}

void refresh_bridge_docs(HandlerContext& context) {
  // Without a running Fusion nothing is open, so the list is emptied. If the add-in gives no list,
  // the old one stays.
  if (context.host().fusion_pids().empty()) return bridge_docs_follow(context.settings_dir(), {});
  const auto probe = [&](std::string_view command, const Json& args) {
    return addin_probe(context, command, args, kRefreshSeconds);
  };
  if (const auto open = list_open_documents(probe)) bridge_docs_follow(context.settings_dir(), *open);
}
