/*
 * Does the file work with plain POSIX calls. The constructor opens a descriptor and, depending on
 * the use, measures or locks the file; the methods then work on that descriptor until `close`
 * gives it up. The first failure stays in `error_` and turns later reads, writes and flushes into
 * no-ops, so a caller may run the whole sequence and look only at what `close` returns.
 */
#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <utility>

#include "core/system/native_file.h"

namespace fs = std::filesystem;

namespace {

std::error_code last_error() { return {errno, std::generic_category()}; }

int flags_for(FileUse use) {
  switch (use) {
    case FileUse::read: return O_RDONLY | O_NONBLOCK;  // opening a pipe would wait for its writer
    case FileUse::append: return O_WRONLY | O_APPEND | O_CREAT;
    case FileUse::extend: return O_WRONLY | O_APPEND;
    case FileUse::create: return O_WRONLY | O_CREAT | O_EXCL;
    case FileUse::lock: break;
  }
  return O_RDWR | O_CREAT;
}

// Empty when there is no file to copy from, an empty `like` included; the umask then decides. The
// mask drops the file type: 0100640 becomes 0640.
std::optional<mode_t> mode_for(const FileAccess& access) {
  if (access.only_this_user) return 0600;
  struct stat model {};
  return ::stat(access.like.c_str(), &model) == 0 ? std::optional<mode_t>(model.st_mode & 07777) : std::nullopt;
}

std::error_code measure(int file, std::uint64_t& size) {
  struct stat info {};
  if (::fstat(file, &info) != 0) return last_error();
  if (S_ISDIR(info.st_mode)) return make_error_code(std::errc::is_a_directory);
  if (!S_ISREG(info.st_mode)) return make_error_code(std::errc::not_supported);
  size = static_cast<std::uint64_t>(info.st_size);
  return {};
}

/// A signal may end a call before it has done anything.
auto uninterrupted(const auto& call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

}  // namespace

NativeFile::NativeFile(const fs::path& path, FileUse use, const FileAccess& access) {
  const std::optional<mode_t> mode = use == FileUse::create ? mode_for(access) : std::nullopt;
  // A program started from here must not inherit the descriptor: it would keep a lock held after
  // `close`.
  const int file = ::open(path.c_str(), flags_for(use) | O_CLOEXEC, mode.value_or(0666));
  handle_ = file;
  // With a umask of 077, a mode of 0640 arrives as 0600 until `fchmod` restores it.
  if (file < 0 || (mode && ::fchmod(file, *mode) != 0)) {  // the umask has taken its share
    error_ = last_error();
    return;
  }
  if (use == FileUse::read)
    error_ = measure(file, size_);
  else if (use == FileUse::lock && uninterrupted([&] { return ::flock(file, LOCK_EX); }) != 0)
    error_ = last_error();
}

std::size_t NativeFile::read(std::uint64_t offset, char* buffer, std::size_t count) {
  if (error_) return 0;
  const ssize_t came =
      uninterrupted([&] { return ::pread(static_cast<int>(handle_), buffer, count, static_cast<off_t>(offset)); });
  if (came < 0) error_ = last_error();
  return error_ ? 0 : static_cast<std::size_t>(came);
}

void NativeFile::write(std::string_view bytes) {
  // The system may take only a part: after 4096 of 10000 bytes the loop goes on with the other
  // 5904.
  while (!error_ && !bytes.empty()) {
    const ssize_t count = uninterrupted([&] { return ::write(static_cast<int>(handle_), bytes.data(), bytes.size()); });
    if (count < 0)
      error_ = last_error();
    else
      bytes.remove_prefix(static_cast<std::size_t>(count));
  }
}

void NativeFile::wait_for_disk() {
  if (!error_ && ::fdatasync(static_cast<int>(handle_)) != 0) error_ = last_error();
}

std::error_code NativeFile::close() {
  // The destructor calls this again after an explicit `close`; it then finds -1 and leaves alone a
  // number that may by now belong to another file.
  const int file = static_cast<int>(std::exchange(handle_, -1));
  if (file >= 0 && ::close(file) != 0 && !error_) error_ = last_error();
  return error_;
}

std::error_code move_over(const fs::path& temporary, const fs::path& target) {
  return ::rename(temporary.c_str(), target.c_str()) == 0 ? std::error_code() : last_error();
}

bool is_write_protected(const fs::path& file) {
  struct stat info {};
  if (::stat(file.c_str(), &info) != 0) return false;
  // The mode bits come first because `access` grants root even a file of mode 0444. Refusals other
  // than EACCES, such as a read-only file system, don't count.
  return (info.st_mode & 0222) == 0 || (::access(file.c_str(), W_OK) != 0 && errno == EACCES);
}

std::vector<std::string> name_endings(const fs::path& start) {
  std::vector<std::string> endings;
  DIR* const folder = ::opendir(start.parent_path().c_str());
  if (!folder) return endings;
  const std::string beginning = start.filename();
  while (const dirent* entry = ::readdir(folder))
    if (const std::string_view name = entry->d_name; name.starts_with(beginning))
      endings.emplace_back(name.substr(beginning.size()));
  ::closedir(folder);
  return endings;
}

fs::path lock_folder() {
  std::error_code error;
  const fs::path temporary = fs::temp_directory_path(error);
  // The user number keeps the users of a shared temporary folder apart.
  return (error ? "/tmp" : temporary) / ("zurn-locks-" + std::to_string(::getuid()));
}
