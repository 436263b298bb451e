#include "core/system/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>

#include "core/base/json.h"
#include "core/system/clock.h"
#include "core/system/new_files.h"

namespace fs = std::filesystem;

namespace {

std::string system_error_text() { return std::strerror(errno); }

class File {
 public:
  File(const fs::path& path, int flags, mode_t mode = 0666) : fd_(::open(path.c_str(), flags | O_CLOEXEC, mode)) {}
  ~File() { close(); }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  int fd() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  bool close() {
    const int fd = std::exchange(fd_, -1);
    return fd < 0 || ::close(fd) == 0;
  }
  bool write_all(std::string_view bytes) {
    while (!bytes.empty()) {
      const ssize_t count = ::write(fd_, bytes.data(), bytes.size());
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) return false;
      bytes.remove_prefix(static_cast<std::size_t>(count));
    }
    return true;
  }

 private:
  int fd_;
};

FileText read_from(const fs::path& path, std::size_t last_bytes) {
  File file(path, O_RDONLY | O_NONBLOCK);  // opening a pipe would wait for its writer
  if (!file)
    return {
        errno == ENOENT || errno == ENOTDIR ? ReadStatus::missing : ReadStatus::unreadable, {}, system_error_text()};
  struct stat info {};
  if (::fstat(file.fd(), &info) != 0) return {ReadStatus::unreadable, {}, system_error_text()};
  if (S_ISDIR(info.st_mode)) return {ReadStatus::unreadable, {}, "it is a folder"};
  if (!S_ISREG(info.st_mode)) return {ReadStatus::unreadable, {}, "it is a device or a pipe"};
  const auto size = static_cast<std::size_t>(info.st_size);
  const bool cut = last_bytes > 0 && size > last_bytes;
  if (cut) ::lseek(file.fd(), static_cast<off_t>(size - last_bytes), SEEK_SET);

  FileText result{ReadStatus::ok, {}, {}};
  result.text.reserve(cut ? last_bytes : size);
  char buffer[65536];
  while (true) {
    const ssize_t count = ::read(file.fd(), buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return {ReadStatus::unreadable, {}, system_error_text()};
    if (count == 0) break;
    result.text.append(buffer, static_cast<std::size_t>(count));
  }
  if (cut) result.text.erase(0, result.text.find('\n') + 1);  // drops all when there is no line break
  return result;
}

/// Where the file really is: behind links, in an absolute folder.
fs::path real_path(const fs::path& path) {
  std::error_code error;
  fs::path target = path;
  // `weakly_canonical` doesn't follow a link whose file is still to be made.
  for (int links = 0; links < 40 && fs::is_symlink(fs::symlink_status(target, error)); ++links)
    target = target.parent_path() / fs::read_symlink(target, error);
  const fs::path canonical = fs::weakly_canonical(target, error);
  return error ? fs::absolute(target, error) : canonical;
}

std::mutex& mutex_of(const std::string& path) {
  static std::mutex guard;
  static std::map<std::string, std::mutex>* const mutexes = new std::map<std::string, std::mutex>;
  const std::lock_guard lock(guard);
  return (*mutexes)[path];
}

struct WriteOptions {
  std::optional<mode_t> mode = {};  // without one the file keeps its own
  bool waits_for_disk = true;
};

std::string replace_file(const fs::path& path, std::string_view bytes, const WriteOptions& options) {
  static std::atomic<unsigned> counter{0};
  const fs::path target = real_path(path);
  std::error_code error;
  fs::create_directories(target.parent_path(), error);
  fs::path temporary = target;
  temporary += ".tmp-" + std::to_string(::getpid()) + "-" + std::to_string(++counter);

  struct stat old {};
  const bool existed = ::stat(target.c_str(), &old) == 0;
  if (existed && S_ISDIR(old.st_mode)) return "it is a folder";
  const std::optional<mode_t> mode = existed && !options.mode ? old.st_mode & 07777 : options.mode;
  File file(temporary, O_WRONLY | O_CREAT | O_EXCL, mode.value_or(0666));
  if (!file) return system_error_text();
  std::string problem;
  if (mode && ::fchmod(file.fd(), *mode) != 0) problem = system_error_text();
  if (problem.empty() && !file.write_all(bytes)) problem = system_error_text();
  if (problem.empty() && options.waits_for_disk && ::fdatasync(file.fd()) != 0) problem = system_error_text();
  if (!file.close() && problem.empty()) problem = system_error_text();
  if (problem.empty() && ::rename(temporary.c_str(), target.c_str()) != 0) problem = system_error_text();
  if (!problem.empty()) ::unlink(temporary.c_str());
  return problem;
}

}  // namespace

FileText read_file(const fs::path& path) { return read_from(path, 0); }
FileText read_file_tail(const fs::path& path, std::size_t bytes) { return read_from(path, bytes); }

std::string_view without_byte_order_mark(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return text;
}

std::optional<Json> read_json_file(const fs::path& path) {
  const FileText file = read_file(path);
  if (!file) return std::nullopt;
  return parse_json(without_byte_order_mark(file.text));
}

std::string write_file(const fs::path& path, std::string_view bytes) { return replace_file(path, bytes, {}); }
std::string write_private_file(const fs::path& path, std::string_view bytes) {
  return replace_file(path, bytes, {.mode = 0600});
}
std::string write_file_copy(const fs::path& path, std::string_view bytes) {
  return replace_file(path, bytes, {.waits_for_disk = false});
}

std::string append_line(const fs::path& path, std::string_view line) {
  File file(path, O_WRONLY | O_APPEND | O_CREAT);
  if (!file && errno == ENOENT) {
    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    return error ? error.message() : append_line(path, line);
  }
  std::string whole(line);
  whole += '\n';
  if (!file || !file.write_all(whole) || !file.close()) return system_error_text();
  return {};
}

std::error_code create_new_file(const fs::path& path) {
  const File file(path, O_WRONLY | O_CREAT | O_EXCL);
  return file ? std::error_code() : std::error_code(errno, std::generic_category());
}

std::error_code flush_file(const fs::path& path, std::string_view bytes) {
  File file(path, O_RDWR | O_APPEND);
  const bool done = file && file.write_all(bytes) && ::fsync(file.fd()) == 0 && file.close();
  return done ? std::error_code() : std::error_code(errno, std::generic_category());
}

fs::path free_path(const fs::path& wanted) {
  std::error_code error;
  fs::path path = wanted;
  for (int number = 2; fs::exists(fs::symlink_status(path, error)); ++number) {
    path = wanted.parent_path() / wanted.stem();
    path += "-" + std::to_string(number) + wanted.extension().string();
  }
  return path;
}

struct FileLock::Held {
  std::unique_lock<std::mutex> threads;
  File processes;
};

FileLock::FileLock(const fs::path& path) {
  fs::path lock = real_path(path);
  std::unique_lock threads(mutex_of(lock.string()));
  // The lock file lies in the temporary folder: users' folders stay clean, and
  // read-only ones can be locked too.
  const std::size_t name = std::hash<std::string>{}(lock.string());
  const fs::path folder = fs::temp_directory_path() / ("zurn-locks-" + std::to_string(::getuid()));
  std::error_code error;
  fs::create_directories(folder, error);
  held_.reset(new Held{std::move(threads), File(folder / std::to_string(name), O_RDWR | O_CREAT, 0600)});
  while (held_->processes && ::flock(held_->processes.fd(), LOCK_EX) != 0 && errno == EINTR) {
  }
}

FileLock::~FileLock() = default;

std::string update_json_file(const fs::path& path, const std::function<void(Json&)>& change, bool pretty) {
  const FileLock lock(path);
  const FileText file = read_file(path);
  if (file.status == ReadStatus::unreadable) return file.problem;
  Json content = Json::object();
  if (file) {
    const std::string_view text = without_byte_order_mark(file.text);
    std::optional<Json> parsed = parse_json(text);
    if (parsed && parsed->is_object()) {
      content = std::move(*parsed);
    } else if (!text.empty()) {
      fs::path aside = path;
      aside += ".damaged-" + local_time_text(now_secs(), "%Y%m%d-%H%M%S");
      if (const std::string problem = write_file(free_path(aside), file.text); !problem.empty()) return problem;
    }
  }
  change(content);
  return write_file(path, pretty ? json_pretty_text(content) : json_text(content));
}

std::string path_text(const fs::path& path) {
  std::string text = path.string();
  for (char& c : text)
    if (c == '\\') c = '/';
  return text;
}
