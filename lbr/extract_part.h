// Splitting a library into libraries of one part each.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lbr {

/// One library that was written.
struct LbrPartFile {
  std::string path;                      // with "/" between folders
  std::optional<std::string> footprint;  // the file's own, or the first that the component uses
  std::vector<std::string> symbols;
  std::vector<std::string> packages;
};

/// Writes a file and returns what went wrong, empty when nothing did.
using SaveFile = std::function<std::string(const std::string& path, std::string_view text)>;

/// Makes a library in `folder` of each component, and one of each footprint of each
/// component. Their keys are "LM358" and "LM358::SOIC8". 3D packages stay behind.
/// Throws LbrError when the text is no library or a file can't be written.
std::map<std::string, LbrPartFile> lbr_extract_part(std::string_view text, const std::string& folder,
                                                    const SaveFile& save);

/// The name with each run of anything but A-Z a-z 0-9 . _ - as one "_".
std::string lbr_safe_name(std::string_view name);

}  // namespace lbr
