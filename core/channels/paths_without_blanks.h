// Fusion's text commands can't take a path with a blank in it. Such a file is
// copied to a folder without blanks first.
#pragma once

#include <filesystem>
#include <string>

struct StagedPath {
  std::string path;      // with "/" between folders
  std::string problem;   // set when there is no path
  std::string own = {};  // that of the file itself, which may have blanks: by it the document is known

  explicit operator bool() const { return problem.empty(); }
};

/// The first folder without blanks that can be written.
StagedPath stage_dir(const std::filesystem::path& settings_dir);
/// A path that Fusion can open: the file's own, or a copy's.
StagedPath stage_for_fusion(const std::filesystem::path& settings_dir, const std::filesystem::path& file);
