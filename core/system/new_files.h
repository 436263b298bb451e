// Making a file that must not exist yet: several programs may try, and whoever succeeds has a lock, or goes first.
#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

/// Makes an empty file. Of all who try at once exactly one succeeds; the others get `std::errc::file_exists`.
[[nodiscard]] std::error_code create_new_file(const std::filesystem::path& path);
/// Appends `bytes` to a file that exists, and waits until all of the file is on the disk.
[[nodiscard]] std::error_code flush_file(const std::filesystem::path& path, std::string_view bytes = {});
