// What the files for Windows share. No other file includes this one.
#pragma once

#include <winsock2.h>
// Only now, or it brings the first version of the sockets.
#include <windows.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

/// Between UTF-8 and UTF-16; what is invalid becomes U+FFFD.
std::wstring to_wide(std::string_view text);
std::string from_wide(std::wstring_view text);

/// The text of a call that fills a buffer and answers its length, or the size it needs; nothing when it fails.
std::optional<std::wstring> wide_answer(const std::function<DWORD(wchar_t* buffer, DWORD size)>& call);

/// `GetLastError`, as a `std::errc` where one says the same. A file that another program holds is
/// `device_or_resource_busy`.
std::error_code last_error();

/// Repeats a call on a file for two seconds at most while it fails as it does when another program has that file
/// open: virus scanners, the search index and sync clients look into every file that was just written.
std::error_code while_held(const std::function<std::error_code()>& call);

/// A FILETIME's count of 100 nanoseconds since 1601.
std::filesystem::file_time_type file_time_of(std::int64_t ticks);

/// The path as calls on files take it, however long it is.
std::wstring native_path(const std::filesystem::path& path);

/// Closes its handle. Both kinds of "no handle" count as false.
class Handle {
 public:
  explicit Handle(HANDLE handle = nullptr) : handle_(handle == INVALID_HANDLE_VALUE ? nullptr : handle) {}
  ~Handle() {
    if (handle_) CloseHandle(handle_);
  }
  Handle(Handle&& other) noexcept : handle_(other.release()) {}
  Handle& operator=(Handle&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }

  HANDLE get() const { return handle_; }
  HANDLE release() { return std::exchange(handle_, nullptr); }
  explicit operator bool() const { return handle_ != nullptr; }

 private:
  HANDLE handle_;
};

/// Opens a file or folder that exists, and keeps nobody from anything.
Handle open_existing(const std::filesystem::path& path, DWORD access, DWORD flags = 0);

/// Who may use a new file or folder. Without a list it inherits its folder's.
class AccessList {
 public:
  AccessList() = default;
  /// Nothing when the system can't say who this user is.
  static std::optional<AccessList> only_this_user();
  /// None where the file system keeps no lists.
  static AccessList of(const std::filesystem::path& file);

  /// For the call that makes the file.
  SECURITY_ATTRIBUTES attributes();

 private:
  std::string descriptor_;
};
