/*
 * Removes whole trees by way of the platform's `entry_kind` and `remove_entry`, and turns an error
 * code into words for the user; success gives an empty text.
 */
#include "core/system/paths.h"

#include <vector>

namespace fs = std::filesystem;

std::error_code remove_tree(const fs::path& path) {
  if (!path.has_filename() && path.has_relative_path()) return remove_tree(path.parent_path());  // "link/" is followed
  std::error_code first;
  // The list is complete before anything is removed, as removing entries can upset a running
  // iteration.
  std::vector<fs::path> inside;
  if (entry_kind(path) == EntryKind::folder)
    for (fs::directory_iterator entry(path, first), end; !first && entry != end; entry.increment(first))
      inside.push_back(entry->path());
  for (const fs::path& entry : inside)
    if (const std::error_code error = remove_tree(entry); !first) first = error;
  return first ? first : remove_entry(path);
}

std::string problem_text(std::error_code error) {
  if (error != std::errc::device_or_resource_busy) return error ? error.message() : "";
  return "another program holds it open (Fusion, a viewer, a sync client or a virus scanner): close it there and try "
         "again";
}
