// What lies in a folder with parts libraries and 3D models.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lbr {

struct LbrBundleScan {
  std::vector<std::string> step_models;
  std::vector<std::string> libraries;  // those nearest to the folder first
  std::optional<std::string> primary_library;
};

/// Never fails: what can't be read holds nothing.
LbrBundleScan lbr_scan_bundle_dir(const std::string& folder);

/// Appends the path of every file below `folder`. Links are followed, but no folder is
/// entered twice.
void lbr_collect_files(const std::string& folder, std::vector<std::string>& files);

/// "SOIC8" for C:\models\SOIC8.step; ".step" has no extension.
std::string lbr_file_stem(std::string_view path);

}  // namespace lbr
