/*
 * Lists the files below a folder and picks out parts libraries and STEP models by their
 * extensions. `FolderWalk` enters real folders at once and puts links to folders off, remembering
 * resolved paths so that loops end. The scan sorts what it gets, since a directory yields its
 * entries in no fixed order.
 */
#include "lbr/bundle.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "core/base/text.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace lbr {

namespace {

namespace fs = std::filesystem;

class FolderWalk {
 public:
  explicit FolderWalk(std::vector<std::string>& files) : files_(files) {}

  void run(const fs::path& folder) {
    enter(folder);
    // Links come last, so that a folder is found under its own name where it has one here.
    for (std::size_t i = 0; i < links_.size(); ++i) enter(fs::path(links_[i]));
  }

 private:
  void enter(const fs::path& folder) {
    // The resolved path is the key, so a link back to a parent folder ends here.
    if (!visited_.insert(real_path(folder)).second) return;
    std::error_code problem;
    for (fs::directory_iterator entry(folder, problem), end; !problem && entry != end; entry.increment(problem)) {
      std::error_code ignored;
      // Follows links: one to a file is listed as a file, one to a folder goes on to the next
      // test.
      if (!entry->is_directory(ignored)) {
        files_.push_back(to_utf8(path_text(entry->path())));
      } else if (entry_kind(entry->path()) == EntryKind::link) {
        links_.push_back(entry->path());
      } else {
        enter(entry->path());
      }
    }
  }

  std::vector<std::string>& files_;
  // Grows while `run` loops over it, hence the index there instead of iterators.
  std::vector<fs::path> links_;
  std::set<fs::path> visited_;
};

/// Beside "SO8.step", macOS keeps what only it knows of the file as "._SO8.step", in its zips too.
bool is_companion_of_macos(std::string_view path) { return path.substr(path.rfind('/') + 1).starts_with("._"); }

}  // namespace

LbrBundleScan lbr_scan_bundle_dir(const std::string& folder) {
  std::vector<std::string> files;
  lbr_collect_files(folder, files);
  std::ranges::sort(files);

  LbrBundleScan scan;
  for (const std::string& file : files) {
    if (is_companion_of_macos(file)) continue;
    const std::string path = ascii_lower(file);
    if (path.ends_with(".lbr")) scan.libraries.push_back(file);
    if (path.ends_with(".step") || path.ends_with(".stp")) scan.step_models.push_back(file);
  }
  // Fewest slashes first; the stable sort keeps equal depths in alphabetical order, which settles
  // the primary library.
  std::ranges::stable_sort(scan.libraries, {}, [](const std::string& path) { return std::ranges::count(path, '/'); });
  if (!scan.libraries.empty()) scan.primary_library = scan.libraries.front();
  return scan;
}

void lbr_collect_files(const std::string& folder, std::vector<std::string>& files) { FolderWalk(files).run(folder); }

std::string lbr_file_stem(std::string_view path) {
  const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
  const std::size_t dot = name.rfind('.');
  // "a.b.step" gives "a.b". Without a dot, `npos` keeps the whole name.
  return std::string(dot == 0 ? name : name.substr(0, dot));
}

}  // namespace lbr
