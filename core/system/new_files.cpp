/*
 * Wraps `NativeFile` so that each call opens, does its work and closes, and hands back the first
 * failure.
 */
#include "core/system/new_files.h"

#include "core/system/native_file.h"

std::error_code create_new_file(const std::filesystem::path& path) { return NativeFile(path, FileUse::create).close(); }

std::error_code flush_file(const std::filesystem::path& path, std::string_view bytes) {
  NativeFile file(path, FileUse::extend);
  file.write(bytes);
  file.wait_for_disk();
  return file.close();
}
