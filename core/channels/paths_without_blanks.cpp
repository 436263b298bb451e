#include "core/channels/paths_without_blanks.h"

#include "core/base/hashes.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

bool has_blank(const std::string& path) { return path.find(' ') != std::string::npos; }

bool can_hold_files(const fs::path& dir) {
  const fs::path probe = dir / ".writable";
  if (!write_file(probe, "").empty()) return false;
  remove_entry(probe);
  return true;
}

}  // namespace

StagedPath stage_dir(const fs::path& settings_dir) {
  const auto host = os_host_new();
  const fs::path candidates[] = {settings_dir / "stage", host->local_dir() / "zurn-fusion-stage",
                                 host->temp_dir() / "zurn-fusion-stage", "C:/zurn-fusion-stage"};
  for (const fs::path& dir : candidates)
    if (is_absolute_path(dir) && !has_blank(dir.string()) && can_hold_files(dir)) return {path_text(dir), {}};
  return {{},
          "no space-free folder is writable for staging a file Fusion can open (state dir, LOCALAPPDATA, TEMP and the "
          "drive root all failed)"};
}

StagedPath stage_for_fusion(const fs::path& settings_dir, const fs::path& file) {
  const std::string path = path_text(file);
  std::error_code error;
  if (!fs::exists(file, error)) return {{}, path + " does not exist, so it cannot be staged for Fusion"};
  const std::string whole_path = path_text(absolute_path(file));  // Fusion has another working folder
  if (!has_blank(whole_path)) return {whole_path, {}, whole_path};
  const StagedPath dir = stage_dir(settings_dir);
  if (!dir) return {{}, fill("cannot stage {} for Fusion: {}", {path, dir.problem})};
  // Files of one name from two folders must not replace each other while Fusion has one open. A schematic and its board
  // share a folder, by which they are known to be one design.
  const std::string design = path_text(fs::path(whole_path).replace_extension());
  const fs::path folder = fs::path(dir.path) / sha256_hex(design).substr(0, 8);
  const fs::path copy = folder / replace_all(file.filename().string(), " ", "_");
  fs::create_directories(folder, error);
  if (error) return {{}, fill("cannot create stage folder {}: {}", {path_text(folder), error.message()})};
  const FileText content = read_file(file);
  const std::string problem = content ? write_file(copy, content.text) : content.problem;
  if (!problem.empty()) return {{}, fill("cannot stage {} for Fusion: {}", {path, problem})};
  if (!fs::exists(copy, error)) return {{}, fill("staging {} produced no file", {path})};
  fs::last_write_time(copy, fs::last_write_time(file, error), error);  // tells whether the file was written since
  return {path_text(copy), {}, whole_path};
}
