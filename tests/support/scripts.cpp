/*
 * Writes scripts for tests and spells their paths for Linux.
 */
#include "tests/support/scripts.h"

#include <stdexcept>

#include "core/system/files.h"

// Under Wine the drive is dropped: Z:/home/a becomes /home/a.
std::string path_for_linux(const std::filesystem::path& path) { return "/" + path_text(path.relative_path()); }

std::filesystem::path write_program(const std::filesystem::path& path, std::string_view script) {
  if (const std::string problem = write_file_copy(path, script); !problem.empty()) throw std::runtime_error(problem);
  return make_startable(path);
}
