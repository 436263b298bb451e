// What reading, writing and locking files needs of the platform. Everybody else uses files.h.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

enum class FileUse {
  read,
  append,  // makes the file when it is missing; each write lands whole at the end
  extend,  // a file that exists, at its end
  create,  // fails when it exists
  lock,    // makes the file when it is missing, and waits until no other process has it open for this use
};

/// Who may use a file that is created.
struct FileAccess {
  bool only_this_user = false;
  std::filesystem::path like = {};  // else those who may use this file, if it exists
};

/// An open file. The first failure is kept, and the steps after it do nothing.
class NativeFile {
 public:
  NativeFile(const std::filesystem::path& path, FileUse use, const FileAccess& access = {});
  ~NativeFile() { close(); }
  NativeFile(const NativeFile&) = delete;
  NativeFile& operator=(const NativeFile&) = delete;

  /// Reading a folder is `is_a_directory`, reading a device or a pipe `not_supported`.
  std::error_code error() const { return error_; }
  /// Of a file opened for reading, at that moment.
  std::uint64_t size() const { return size_; }

  /// At most `count` bytes from `offset` on; how many came, 0 at the end.
  std::size_t read(std::uint64_t offset, char* buffer, std::size_t count);
  void write(std::string_view bytes);
  void wait_for_disk();
  /// The first failure of all.
  std::error_code close();

 private:
  std::intptr_t handle_ = -1;
  void* readers_ = nullptr;  // on Windows, what `move_over` waits for
  std::uint64_t size_ = 0;
  std::error_code error_;
};

/// Puts `temporary` in the place of `target` in one step.
std::error_code move_over(const std::filesystem::path& temporary, const std::filesystem::path& target);
/// Whether the file exists and isn't meant to be changed, even by an administrator who could.
bool is_write_protected(const std::filesystem::path& file);
/// For each entry beside `start` whose name begins with that of `start`, the rest of its name.
std::vector<std::string> name_endings(const std::filesystem::path& start);
/// A folder of this user's for lock files.
std::filesystem::path lock_folder();
