/*
 * Copies a library and, when it can be read, its STEP model from a samples folder into a work
 * folder under fixed names; the overload that takes a context only supplies the two folders.
 */
#include "bridge/show/sample_files.h"

#include "core/context.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

std::optional<std::string> demo_sample_files(HandlerContext& context) {
  return demo_sample_files(program_folder() / "resources" / "samples", context.host().temp_dir());
}

std::optional<std::string> demo_sample_files(const fs::path& samples, const fs::path& temp_dir) {
  const std::string part(kSampleDeviceset);
  const FileText library = read_file(samples / (part + ".fusion.lbr"));
  if (!library) return std::nullopt;

  const fs::path work = temp_dir / "zurn-fusion-wrap";
  // Without its model the part is still worth showing.
  if (const FileText model = read_file(samples / (part + ".step")))
    (void)write_file_copy(work / "ZurnDemoSample.step", model.text);
  const fs::path copy = work / "ZurnDemoSample.lbr";
  // A non-empty result counts as a failed write: the caller gets nothing, though the model may
  // already be copied.
  if (!write_file_copy(copy, library.text).empty()) return std::nullopt;
  return path_text(copy);
}
