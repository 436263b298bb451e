/*
 * Answers questions about paths and changes entries with POSIX calls and the standard library.
 * Failures come back as values: a missing kind, an empty time, a path left unresolved, or an error
 * code.
 */
#include <sys/stat.h>

#include <cerrno>

#include "core/system/paths.h"

namespace fs = std::filesystem;

EntryKind entry_kind(const fs::path& path) {
  struct stat info {};
  if (::lstat(path.c_str(), &info) != 0) return EntryKind::missing;
  if (S_ISLNK(info.st_mode)) return EntryKind::link;
  if (S_ISDIR(info.st_mode)) return EntryKind::folder;
  return S_ISREG(info.st_mode) ? EntryKind::file : EntryKind::other;
}

std::optional<fs::file_time_type> changed_at(const fs::path& path) {
  std::error_code error;
  const fs::file_time_type time = fs::last_write_time(path, error);
  return error ? std::nullopt : std::optional(time);
}

bool is_absolute_path(const fs::path& path) { return path.is_absolute(); }

fs::path absolute_path(const fs::path& path) {
  std::error_code error;
  const fs::path absolute = fs::absolute(path, error);
  return error ? path : absolute;
}

fs::path real_path(const fs::path& path) {
  std::error_code error;
  // A relative link target starts at the link's folder: `/a/b` leading to `c` becomes `/a/c`; an
  // absolute one replaces the whole path. The limit of 40 ends links that lead in a circle.
  fs::path target = absolute_path(path);
  // `weakly_canonical` doesn't follow a link whose file is still to be made.
  for (int links = 0; links < 40 && entry_kind(target) == EntryKind::link; ++links)
    target = target.parent_path() / fs::read_symlink(target, error);
  const fs::path canonical = fs::weakly_canonical(target, error);
  return error ? target : canonical;
}

std::string folded_name(std::string_view name) { return std::string(name); }

std::error_code make_private_folder(const fs::path& path) {
  return ::mkdir(path.c_str(), 0700) == 0 ? std::error_code() : std::error_code(errno, std::generic_category());
}

std::error_code rename_entry(const fs::path& from, const fs::path& to) {
  std::error_code error;
  // This replaces an existing file without a word, so `to` must have been checked before.
  fs::rename(from, to, error);
  return error;
}

std::error_code remove_entry(const fs::path& path) {
  std::error_code error;
  fs::remove(path, error);
  return error;
}
