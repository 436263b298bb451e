/*
 * Reads zip archives from memory through libzip and turns its failures into ZipError. The
 * constructor opens the archive over the caller's bytes, and both forms of read() end in one loop
 * that unpacks an entry block by block up to a limit.
 */
#include "core/base/zip.h"

#include <zip.h>

namespace {

/// An error of libzip with what it holds.
struct Problem {
  zip_error_t error;
  Problem() { zip_error_init(&error); }
  ~Problem() { zip_error_fini(&error); }
  // The exception copies the message, so it outlasts the error that is freed during the throw.
  ZipError thrown() { return ZipError(zip_error_strerror(&error)); }
};

struct FileCloser {
  void operator()(zip_file_t* file) const { zip_fclose(file); }
};

}  // namespace

void ZipArchive::Closer::operator()(zip* archive) const { zip_discard(archive); }

ZipArchive::ZipArchive(std::string_view bytes) {
  Problem problem;
  // The 0 leaves the bytes with the caller: libzip won't free them.
  zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &problem.error);
  if (!source) throw problem.thrown();
  archive_.reset(zip_open_from_source(source, ZIP_RDONLY, &problem.error));
  if (archive_) return;
  // An opened archive owns its source; only after a failure does it have to be freed here.
  zip_source_free(source);
  throw problem.thrown();
}

std::vector<ZipEntry> ZipArchive::entries() const {
  std::vector<ZipEntry> entries;
  const auto count = static_cast<zip_uint64_t>(zip_get_num_entries(archive_.get(), 0));
  // An entry without readable facts is left out, so ZipEntry::index can differ from the place in
  // the list.
  for (zip_uint64_t i = 0; i < count; ++i)
    if (zip_stat_t facts; zip_stat_index(archive_.get(), i, 0, &facts) == 0)
      entries.push_back({i, facts.name, facts.size});
  return entries;
}

std::vector<std::string> ZipArchive::names() const {
  std::vector<std::string> names;
  for (ZipEntry& entry : entries()) names.push_back(std::move(entry.name));
  return names;
}

std::string ZipArchive::read(const std::string& name, std::size_t most) const {
  const zip_int64_t index = zip_name_locate(archive_.get(), name.c_str(), 0);
  if (index < 0) throw ZipError(zip_strerror(archive_.get()));
  // Here `most` takes the place of the size that the archive claims.
  return read({static_cast<std::uint64_t>(index), name, most});
}

std::string ZipArchive::read(const ZipEntry& entry) const {
  const std::unique_ptr<zip_file_t, FileCloser> file(zip_fopen_index(archive_.get(), entry.index, 0));
  if (!file) throw ZipError(zip_strerror(archive_.get()));
  std::string content;
  char block[65536];
  for (;;) {
    const zip_int64_t count = zip_fread(file.get(), block, sizeof block);
    if (count < 0) throw ZipError(zip_file_strerror(file.get()));
    if (count == 0) return content;
    content.append(block, static_cast<std::size_t>(count));
    if (content.size() > entry.size) throw ZipError(entry.name + " is too large to be read");
  }
}
