/*
 * Stores a tour's record as a JSON file named after its demoId and reads it back by the same id.
 * Both directions check the id before it becomes part of a path. A write with an accepted id is
 * followed by pruning, whether or not the file could be written.
 */
#include "bridge/show/tour_snapshots.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/base/members.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kStepListToursKept = 8;

/// An id comes from the caller and becomes a file's name: it must not lead out of the folder.
bool is_plain_name(std::string_view id) {
  return !id.empty() && std::ranges::all_of(id, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
}

fs::path snapshot_path(const fs::path& settings_dir, std::string_view demo_id) {
  return tours_dir(settings_dir) / (std::string(demo_id) + ".json");
}

// The prefix check matters because the folder also holds the window bounds to restore, which must
// survive.
void prune_step_list_tours(const fs::path& folder) {
  std::vector<std::pair<fs::file_time_type, fs::path>> snapshots;
  std::error_code error;
  // With the error code, a folder that can't be listed ends the loop instead of throwing.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    const fs::path& path = entry->path();
    if (!path.filename().string().starts_with("tour-") || path.extension() != ".json") continue;
    if (const auto modified = changed_at(path)) snapshots.emplace_back(*modified, path);
  }
  // Oldest first; equal times are ordered by path.
  std::ranges::sort(snapshots);
  // Adding on the left avoids unsigned underflow: of 10 files, i = 0 and 1 go; of 8 or fewer,
  // none.
  for (std::size_t i = 0; i + kStepListToursKept < snapshots.size(); ++i) remove_entry(snapshots[i].second);
}

}  // namespace

fs::path tours_dir(const fs::path& settings_dir) {
  const fs::path folder = settings_dir / "tours";
  std::error_code ignored;
  fs::create_directories(folder, ignored);
  return folder;
}

void tour_snapshot_write(const fs::path& settings_dir, Json record) {
  record.erase("started");
  const std::string demo_id = text_member(record, "demoId", "tour");
  if (!is_plain_name(demo_id)) return;
  (void)write_file(snapshot_path(settings_dir, demo_id), json_text(record));
  prune_step_list_tours(tours_dir(settings_dir));
}

std::optional<Json> tour_snapshot_read(const fs::path& settings_dir, std::string_view demo_id) {
  if (!is_plain_name(demo_id)) return std::nullopt;
  return read_json_file(snapshot_path(settings_dir, demo_id));
}
