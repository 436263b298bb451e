/*
 * Checks where the journal's files may lie, and brings a new database into being so that its final
 * name only ever appears on a finished file. Publishing goes from a temporary file in the same
 * folder through `fill` and a flush to a hard link, then drops the temporary name. It doesn't make
 * the folder, so `make_store_folder` has to come first where that may be missing.
 */
#include "core/mech/store_folder.h"

#include <algorithm>
#include <string>

#include "core/base/hashes.h"
#include "core/mech/canonical.h"
#include "core/system/new_files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kInvalidPath = "operation_storage_invalid_path";
constexpr const char* kTemporaryPrefix = ".operations-v1-";
constexpr const char* kTemporarySuffix = ".tmp";
constexpr int kMostLeftovers = 32;

void require_no(std::error_code error) {
  if (error) throw JournalError{"operation_storage_failed", "OSError: " + error.message()};
}

/// Links aren't followed.
bool is_missing_or(EntryKind wanted, const fs::path& path) {
  const EntryKind kind = entry_kind(path);
  return kind == EntryKind::missing || kind == wanted;
}

/// Temporary files of creations that never ended.
int count_leftovers(const fs::path& folder) {
  int count = 0;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    const std::string name = entry->path().filename().string();
    count += name.starts_with(kTemporaryPrefix) && name.ends_with(kTemporarySuffix);
  }
  return count;
}

}  // namespace

void check_store_folder(const fs::path& folder) {
  // Only a whole component ".." is refused; a name like "a..b" passes. The walk below goes by
  // `parent_path`, which just cuts the text, so with ".." it could look at other folders than the
  // system does.
  if (!is_absolute_path(folder) || std::find(folder.begin(), folder.end(), "..") != folder.end())
    throw JournalError{kInvalidPath, "Operation storage must be an absolute app-owned path."};
  // Ends at the root, whose `parent_path` is itself: for /a/b it checks /a/b, then /a. Missing
  // ancestors pass, as they can still be made.
  for (fs::path ancestor = folder; ancestor.has_relative_path(); ancestor = ancestor.parent_path())
    if (!is_missing_or(EntryKind::folder, ancestor))
      throw JournalError{kInvalidPath, "Operation storage cannot traverse links, junctions or non-directories."};
}

void make_store_folder(const fs::path& folder) {
  std::error_code error;
  fs::create_directories(folder, error);
  require_no(error);
}

void check_side_files(const fs::path& database) {
  for (const char* suffix : {"-journal", "-wal", "-shm"})
    if (!is_missing_or(EntryKind::file, fs::path(database) += suffix))
      throw JournalError{kInvalidPath, "Operation storage files cannot be links or special files."};
}

void publish_new_database(const fs::path& database, const std::function<void(const fs::path&)>& fill) {
  const fs::path folder = database.parent_path();
  if (count_leftovers(folder) >= kMostLeftovers)
    throw JournalError{"operation_storage_unavailable",
                       "Too many unfinished journal initialization files; retained for inspection."};
  const fs::path temporary = folder / (kTemporaryPrefix + random_hex_id() + kTemporarySuffix);
  // Stands before the `try`: when this fails, there is no file of this call to remove.
  require_no(create_new_file(temporary));
  std::error_code error;
  try {
    fill(temporary);
    require_no(flush_file(temporary));
    fs::create_hard_link(temporary, database, error);  // a rename would replace the quicker process's file
    // Losing the race counts as success, and only this call's temporary file goes.
    if (error != std::errc::file_exists) require_no(error);
  } catch (const JournalError&) {
    remove_entry(temporary);
    throw;
  }
  require_no(remove_entry(temporary));
}
