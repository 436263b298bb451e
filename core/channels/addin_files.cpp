/*
 * Keeps the copies of the add-in in Fusion's folders equal to the one beside the program, and
 * reports on versions and failed starts. A synchronisation reads the program's own files into a
 * map of relative path and content, reads each copy in the same way, and removes or writes only
 * what differs. The status functions compare the version in the bundled manifest with the one the
 * running add-in reported, and add a hint for the user where something is amiss.
 */
#include "core/channels/addin_files.h"

#include <map>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/log.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kName = "ZurnBridge";
constexpr const char* kCache = "__pycache__";

fs::path bundled_addin() { return program_folder() / "addin" / kName; }

using FileTexts = std::map<fs::path, std::string>;  // by the path below their folder

/// Every file below `folder`, but for Python's own caches and linked folders. Nothing when any can't be read.
std::optional<FileTexts> files_below(const fs::path& folder) {
  FileTexts files;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    // Has to be said before the loop's `increment`, which would otherwise step into the folder.
    // Following a link could lead out of the add-in or round in a circle.
    if (entry->path().filename() == kCache || entry_kind(entry->path()) == EntryKind::link)
      entry.disable_recursion_pending();
    if (!entry->is_regular_file(error)) continue;
    FileText file = read_file(entry->path());
    // A partial list must not pass for a whole one: as the wanted files it would make `sync_addin`
    // delete the missing ones from every copy.
    if (!file) return std::nullopt;
    // Paths relative to their own folder let the maps of two different folders be compared
    // directly.
    files[entry->path().lexically_relative(folder)] = std::move(file.text);
  }
  return error ? std::nullopt : std::optional(std::move(files));
}

/// Python prefers what it has compiled to what stands in the file, so a damaged cache would keep the add-in from
/// starting for good.
void remove_caches(const fs::path& folder) {
  // Collected first and removed after the walk, so that no folder vanishes under the iterator.
  std::vector<fs::path> caches;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    const bool is_cache = entry->path().filename() == kCache;
    if (is_cache) caches.push_back(entry->path());
    if (is_cache || entry_kind(entry->path()) == EntryKind::link) entry.disable_recursion_pending();
  }
  for (const fs::path& cache : caches) remove_tree(cache);
}

}  // namespace

AddinSync sync_addin(OsHost& host) {
  AddinSync result;
  const FileTexts wanted = files_below(bundled_addin()).value_or(FileTexts());
  // Going on with an empty list would strip every copy of all its files.
  if (wanted.empty()) {
    result.problems.push_back("its files beside the program are missing or can't be read: " +
                              path_text(bundled_addin()));
    return result;
  }
  for (const fs::path& dir : host.addin_dirs()) {
    const fs::path copy = dir / kName;
    // Done even for a copy that turns out equal, since `files_below` passes over caches and the
    // comparison can't notice them.
    remove_caches(copy);
    // A copy that is absent or can't be read counts as empty, so every wanted file is written.
    const FileTexts present = files_below(copy).value_or(FileTexts());
    if (present == wanted) continue;
    // First, since on Windows a name that has changed only its letter case is still the same file.
    for (const auto& [name, content] : present)
      if (!wanted.contains(name)) remove_entry(copy / name);
    std::string problem;
    for (const auto& [name, content] : wanted) {
      const auto old = present.find(name);
      // After the first failure the remaining files of this copy are skipped and the problem is
      // reported; the other folders still get their turn. The next synchronisation compares afresh
      // and takes up what is left.
      if (problem.empty() && (old == present.end() || old->second != content))
        problem = write_file_copy(copy / name, content);
    }
    if (problem.empty())
      result.updated.push_back(copy);
    else
      result.problems.push_back(path_text(copy) + ": " + problem);
  }
  return result;
}

void deploy_addin(OsHost& host) {
  const AddinSync sync = sync_addin(host);
  for (const fs::path& folder : sync.updated) log_line("add-in updated in " + path_text(folder));
  for (const std::string& problem : sync.problems) log_line("add-in not synchronised: " + problem);
}

std::optional<fs::path> missing_addin_files() {
  const fs::path folder = bundled_addin();
  // The manifest stands for the whole add-in; the other files aren't checked here.
  return entry_kind(folder / "ZurnBridge.manifest") == EntryKind::missing ? std::optional(folder) : std::nullopt;
}

std::string expected_addin_version() {
  const auto manifest = read_json_file(bundled_addin() / "ZurnBridge.manifest");
  return manifest ? text_member(*manifest, "version", "unknown") : "unknown";
}

Json addin_status(const std::optional<std::string>& reported_version) {
  return addin_status(reported_version.value_or("unknown"), expected_addin_version());
}

Json addin_status(const std::string& reported, const std::string& expected) {
  // Any difference counts, not just an older add-in: 1.3 reported against 1.2 expected is as stale
  // as the reverse. An unknown version on either side proves nothing and gives false.
  const bool stale = reported != "unknown" && expected != "unknown" && reported != expected;
  Json record = Json::object({{"addinVersion", reported}, {"expectedAddinVersion", expected}, {"addinStale", stale}});
  if (stale)
    record.set("_staleHint",
               fill("STALE add-in: Fusion is running add-in v{} but this bridge bundles v{}. Newer verbs (e.g. "
                    "fusion_aps_open/open_by_urn) can fail silently. Fix: fusion_stop then fusion_start - the bridge "
                    "re-syncs the add-in from its cache on start (only possible with Fusion CLOSED).",
                    {reported, expected}));
  return record;
}

std::optional<Json> addin_start_failure(OsHost& host) {
  const fs::path path = host.temp_dir() / "zurn-fusion" / "addin-start-failed.json";
  std::optional<Json> marker = read_json_file(path);
  // No marker, or one that isn't a JSON object, means no failure to report. The file is only read,
  // so it is reported again for as long as it exists.
  if (!marker || !marker->is_object()) return std::nullopt;
  marker->set("markerPath", path_text(path));
  marker->set(
      "_hint",
      fill("Fusion loaded a BROKEN copy of the add-in from {}. The bridge re-syncs every AddIns dir on start; "
           "restart Fusion with fusion_restart_for_addin {save:true} so it loads the repaired copy. If it keeps "
           "failing, delete that folder and restart Fusion: the bridge reinstalls it.",
           {text_member(*marker, "addinDir", "None")}));
  return marker;
}
