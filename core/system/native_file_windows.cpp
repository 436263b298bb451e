/*
 * Does the file work with Win32 calls, where an open file can block its own replacement. The
 * constructor settles the access list, turns devices away, opens the handle and prepares it for
 * its use; the first failure stays in `error_` and stops later steps. A reader also holds a shared
 * lock, picked by file name, from before the opening until `close`. `move_over` first tries a
 * rename that tolerates readers, and only if that fails takes the same lock exclusively for an
 * ordinary move.
 */
#include <algorithm>
#include <cstring>

#include "core/system/native_file.h"
#include "core/system/paths.h"
#include "core/system/win32.h"

namespace fs = std::filesystem;

namespace {

// The calls count in 32 bits: without this limit a request of 4 GiB would be cast to 0.
constexpr std::size_t kLargestStep = 1 << 24;  // bytes of one call

HANDLE as_handle(std::intptr_t handle) { return reinterpret_cast<HANDLE>(handle); }

/// Where a file can't be replaced while it is open, this program's readers take turns with its writers: in a busy
/// program there may never be a moment without one. Files share these locks by their names.
SRWLOCK* readers_of(const fs::path& file) {
  // All zero is the valid unlocked state. Only the folded file name is hashed, so different
  // spellings of the folder still meet at one lock.
  static SRWLOCK locks[64] = {};
  return &locks[std::hash<std::string>{}(folded_name(from_wide(file.filename().native()))) % std::size(locks)];
}

struct Opening {
  DWORD access, disposition;
};

Opening opening_for(FileUse use) {
  switch (use) {
    case FileUse::read: return {GENERIC_READ, OPEN_EXISTING};
    // With this right alone the system puts each write at the end; `extend` opens with more and
    // has `prepare` move there.
    case FileUse::append: return {FILE_APPEND_DATA, OPEN_ALWAYS};
    case FileUse::extend: return {GENERIC_WRITE, OPEN_EXISTING};
    case FileUse::create: return {GENERIC_WRITE, CREATE_NEW};
    case FileUse::lock: break;
  }
  return {GENERIC_READ | GENERIC_WRITE, OPEN_ALWAYS};
}

std::optional<AccessList> list_for(const FileAccess& access) {
  if (access.only_this_user) return AccessList::only_this_user();
  return access.like.empty() ? AccessList() : AccessList::of(access.like);
}

std::error_code outcome(BOOL succeeded) { return succeeded ? std::error_code() : last_error(); }

/// What an opened file still needs before its use.
std::error_code prepare(HANDLE file, FileUse use, std::uint64_t& size) {
  OVERLAPPED start{};
  LARGE_INTEGER bytes{};
  // Locks byte 0, which needn't exist, so an empty file will do. Without a flag to fail at once,
  // the call waits.
  if (use == FileUse::lock) return outcome(LockFileEx(file, LOCKFILE_EXCLUSIVE_LOCK, 0, 1, 0, &start));
  if (use == FileUse::extend) return outcome(SetFilePointerEx(file, {}, nullptr, FILE_END));
  if (use != FileUse::read) return {};
  if (GetFileType(file) != FILE_TYPE_DISK) return make_error_code(std::errc::not_supported);
  if (!GetFileSizeEx(file, &bytes)) return last_error();
  size = static_cast<std::uint64_t>(bytes.QuadPart);
  return {};
}

/// Succeeds while others read the target, if they allow it. Only NTFS can do it, and only since Windows 10.
bool rename_as_posix(const fs::path& from, const std::wstring& to) {
  constexpr auto kFileRenameInfoEx = static_cast<FILE_INFO_BY_HANDLE_CLASS>(22);
  constexpr DWORD kReplaceWithPosixSemantics = 0x1 | 0x2;
  const Handle file = open_existing(from, DELETE);
  const std::size_t name_bytes = to.size() * sizeof(wchar_t);
  // Zeroed, so the root folder is null and `to` is taken as a full path. Lengths are in bytes: a
  // name of 4 characters takes 8.
  std::vector<char> request(sizeof(FILE_RENAME_INFO) + name_bytes);
  std::memcpy(request.data(), &kReplaceWithPosixSemantics, sizeof(DWORD));  // flags, where the older form has a bool
  std::memcpy(request.data() + offsetof(FILE_RENAME_INFO, FileName), to.data(), name_bytes);
  reinterpret_cast<FILE_RENAME_INFO*>(request.data())->FileNameLength = static_cast<DWORD>(name_bytes);
  return file &&
         SetFileInformationByHandle(file.get(), kFileRenameInfoEx, request.data(), static_cast<DWORD>(request.size()));
}

}  // namespace

NativeFile::NativeFile(const fs::path& path, FileUse use, const FileAccess& access) {
  std::optional<AccessList> list = list_for(access);
  const std::wstring name = native_path(path);
  if (!list || name.starts_with(LR"(\\.\)")) {  // a device: opening one may wait, or reset what is plugged in
    error_ = make_error_code(list ? std::errc::not_supported : std::errc::permission_denied);
    return;
  }
  // Taken before the opening: otherwise a reader could slip in between the writer's lock and its
  // move.
  if (use == FileUse::read) {
    readers_ = readers_of(path);
    AcquireSRWLockShared(static_cast<SRWLOCK*>(readers_));
  }
  SECURITY_ATTRIBUTES attributes = list->attributes();
  const Opening opening = opening_for(use);
  error_ = while_held([&] {
    // Sharing deletion lets others replace the file while it is open here. A failed opening leaves
    // -1, so `close` has no handle to return.
    handle_ = reinterpret_cast<std::intptr_t>(
        CreateFileW(name.c_str(), opening.access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, &attributes,
                    opening.disposition, FILE_ATTRIBUTE_NORMAL, nullptr));
    return outcome(as_handle(handle_) != INVALID_HANDLE_VALUE);
  });
  if (!error_)
    error_ = prepare(as_handle(handle_), use, size_);
  else if (error_ == std::errc::permission_denied && entry_kind(path) == EntryKind::folder)
    error_ = make_error_code(use == FileUse::create ? std::errc::file_exists : std::errc::is_a_directory);
}

std::size_t NativeFile::read(std::uint64_t offset, char* buffer, std::size_t count) {
  if (error_) return 0;
  OVERLAPPED place{};
  place.Offset = static_cast<DWORD>(offset);
  place.OffsetHigh = static_cast<DWORD>(offset >> 32);
  DWORD came = 0;
  // Starting past the end is an error to Windows, but here it means 0 bytes. One call brings at
  // most 16 MiB, so callers have to go on from what came.
  if (!ReadFile(as_handle(handle_), buffer, static_cast<DWORD>(std::min(count, kLargestStep)), &came, &place) &&
      GetLastError() != ERROR_HANDLE_EOF)
    error_ = last_error();
  return came;
}

void NativeFile::write(std::string_view bytes) {
  while (!error_ && !bytes.empty()) {
    const auto step = static_cast<DWORD>(std::min(bytes.size(), kLargestStep));
    DWORD count = 0;
    error_ = outcome(WriteFile(as_handle(handle_), bytes.data(), step, &count, nullptr));
    bytes.remove_prefix(count);
  }
}

void NativeFile::wait_for_disk() {
  if (!error_) error_ = outcome(FlushFileBuffers(as_handle(handle_)));
}

std::error_code NativeFile::close() {
  const HANDLE file = as_handle(std::exchange(handle_, -1));
  if (file != INVALID_HANDLE_VALUE && !CloseHandle(file) && !error_) error_ = last_error();
  // After the handle, so that a writer who gets the lock doesn't meet this reader's open file. A
  // failed opening keeps the lock until here too.
  if (readers_) ReleaseSRWLockShared(static_cast<SRWLOCK*>(std::exchange(readers_, nullptr)));
  return error_;
}

// `ReplaceFile` isn't used: between its steps there is no file of that name.
std::error_code move_over(const fs::path& temporary, const fs::path& target) {
  const std::wstring from = native_path(temporary), to = native_path(target);
  return while_held([&] {
    if (rename_as_posix(temporary, to)) return std::error_code();
    SRWLOCK* const readers = readers_of(target);
    // Waits for this program's readers of the name. A thread must close its own first, or it waits
    // for itself.
    AcquireSRWLockExclusive(readers);
    const std::error_code error = outcome(MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING));
    ReleaseSRWLockExclusive(readers);
    // So Windows refuses a target that is open. The caller has seen that it isn't write-protected.
    return error == std::errc::permission_denied ? make_error_code(std::errc::device_or_resource_busy) : error;
  });
}

bool is_write_protected(const fs::path& file) {
  const DWORD attributes = GetFileAttributesW(native_path(file).c_str());
  if (attributes == INVALID_FILE_ATTRIBUTES) return false;
  if (attributes & FILE_ATTRIBUTE_READONLY) return true;
  // Only a trial opening shows what the access list forbids; a failure for another reason, such as
  // sharing, doesn't count.
  return !open_existing(file, FILE_WRITE_DATA) && GetLastError() == ERROR_ACCESS_DENIED;
}

std::vector<std::string> name_endings(const fs::path& start) {
  std::vector<std::string> endings;
  WIN32_FIND_DATAW found;
  const HANDLE search = FindFirstFileW((native_path(start) + L'*').c_str(), &found);
  if (search == INVALID_HANDLE_VALUE) return endings;
  // The search ignores letter case and matches short 8.3 names too, so the beginning is checked
  // before it is cut off.
  const std::wstring beginning = start.filename().native();
  do {
    if (const std::wstring_view name = found.cFileName; name.starts_with(beginning))
      endings.push_back(from_wide(name.substr(beginning.size())));
  } while (FindNextFileW(search, &found));
  FindClose(search);
  return endings;
}

fs::path lock_folder() {
  const auto temporary = wide_answer([](wchar_t* buffer, DWORD size) { return GetTempPathW(size, buffer); });
  return fs::path(temporary.value_or(L"")) / "zurn-locks";
}
