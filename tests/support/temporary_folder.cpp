/*
 * Makes a private folder with a random name, writes files into it and removes the whole tree in
 * the destructor.
 */
#include "tests/support/temporary_folder.h"

#include <fstream>
#include <stdexcept>

#include "core/base/hashes.h"
#include "core/system/environment.h"
#include "core/system/paths.h"

TemporaryFolder::TemporaryFolder() {
  const auto given = find_environment("ZURN_TEST_FOLDER");  // under Wine
  const std::filesystem::path parent = given ? std::filesystem::path(*given) : std::filesystem::temp_directory_path();
  path_ = absolute_path(parent / ("zurn-test-" + random_hex_id().substr(0, 8)));
  if (make_private_folder(path_)) throw std::runtime_error("no temporary folder");
}

TemporaryFolder::~TemporaryFolder() { remove_tree(path_); }

// The name may hold folders, which are made first: "a/b.txt" makes a. Binary mode keeps line ends
// as given, and an earlier file of that name is replaced.
std::filesystem::path TemporaryFolder::write(std::string_view name, std::string_view text) const {
  const std::filesystem::path path = path_ / name;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << text;
  return path;
}
