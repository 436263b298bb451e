// Where a path leads, and removing and renaming what lies there.
//
// Use these in place of their namesakes in std::filesystem. Those of the compiler for Windows see no links, take a
// network path for one on the current drive, know file times to the second only, and follow links when they remove.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

/// A junction is a link too; what can't be examined counts as missing.
enum class EntryKind { missing, file, folder, link, other };

/// Of the entry itself: a link isn't followed.
EntryKind entry_kind(const std::filesystem::path& path);
/// When it was last written, as finely as the file system knows.
std::optional<std::filesystem::file_time_type> changed_at(const std::filesystem::path& path);

bool is_absolute_path(const std::filesystem::path& path);
std::filesystem::path absolute_path(const std::filesystem::path& path);
/// Where the file really is, or would be made: absolute, behind links, and spelled as on the disk.
std::filesystem::path real_path(const std::filesystem::path& path);
/// The same text for all names, or paths, that this platform doesn't tell apart: Windows ignores letter case.
std::string folded_name(std::string_view name);

/// Makes a folder, in one that exists, which only this user can enter.
[[nodiscard]] std::error_code make_private_folder(const std::filesystem::path& path);
/// The caller has seen that `to` is free, or that it is `from` in another letter case.
[[nodiscard]] std::error_code rename_entry(const std::filesystem::path& from, const std::filesystem::path& to);
/// Removes a file, a link or an empty folder. That nothing is there is no failure.
std::error_code remove_entry(const std::filesystem::path& path);
/// The same with all that a folder holds, but nothing behind a link. Removes what it can; the first failure.
std::error_code remove_tree(const std::filesystem::path& path);

/// A failure with a file, in words for whoever can mend it.
std::string problem_text(std::error_code error);
