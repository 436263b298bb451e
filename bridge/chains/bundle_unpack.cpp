#include "bridge/chains/bundle_unpack.h"

#include <algorithm>
#include <map>

#include "core/base/names.h"
#include "core/base/text.h"
#include "core/base/zip.h"
#include "core/system/files.h"

namespace {

BundleUnpackError io_error(std::string_view problem) { return BundleUnpackError(fill("io error: {}", {problem})); }

/// It leads outside, or on Windows to something else than a file of that name.
bool is_unsafe(const std::string& name) {
  return name.starts_with('/') || std::ranges::any_of(split(name, "/"), [](const std::string& part) {
           return !part.empty() && part != "." && !is_plain_file_name(part);
         });
}

/// Links are written as plain files, so no later entry can be led outside by one.
void write_entry(const ZipArchive& archive, const ZipEntry& entry, const std::filesystem::path& target) {
  std::string problem;
  try {
    problem = write_file_copy(target, archive.read(entry));
  } catch (const ZipError& error) {
    problem = error.what();
  }
  if (!problem.empty()) throw io_error(problem);
}

std::size_t write_entries(const ZipArchive& archive, const std::filesystem::path& folder) {
  std::uint64_t bytes_left = kMostUnpackedMegabytes << 20;
  std::size_t files = 0;
  std::map<std::string, std::string> spellings;
  for (const ZipEntry& entry : archive.entries()) {
    const std::string name = replace_all(entry.name, "\\", "/");
    if (name.empty() || name.ends_with('/')) continue;
    // Of two names that differ only in letter case, Windows would keep one file.
    if (is_unsafe(name) || spellings.emplace(lower(name), name).first->second != name)
      throw BundleUnpackError("unsafe zip entry: " + entry.name);
    if (entry.size > bytes_left)
      throw BundleUnpackError(fill("bundle unpacks past the {} MB cap", {std::to_string(kMostUnpackedMegabytes)}));
    bytes_left -= entry.size;
    write_entry(archive, entry, folder / name);
    ++files;
  }
  return files;
}

}  // namespace

std::size_t unpack_library_bundle(const std::filesystem::path& zip, const std::filesystem::path& folder) {
  const FileText file = read_file(zip);
  if (!file) throw io_error(read_problem(file));
  try {
    return write_entries(ZipArchive(file.text), folder);
  } catch (const ZipError& error) {
    throw BundleUnpackError(fill("zip error: {}", {error.what()}));
  }
}
