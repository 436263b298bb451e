/*
 * Turns what Windows takes and answers into the standard library's types: text, error codes, file
 * times, paths and access lists. Paths go through native_path before they reach a call on files,
 * so long ones work too. Errors are translated by last_error, and while_held repeats a call for as
 * long as the translated error says that the file is busy. Access lists are kept as the bytes of a
 * security descriptor, ready for the call that makes a file.
 */
#include "core/system/win32.h"

#include <sddl.h>

#include <algorithm>
#include <chrono>

#include "core/system/paths.h"

namespace {

constexpr ULONGLONG kPatienceMs = 2000;
constexpr DWORD kPauseMs = 10;

std::optional<std::wstring> this_users_id() {
  HANDLE opened = nullptr;
  if (!OpenProcessToken(GetCurrentProcess(), TOKEN_QUERY, &opened)) return std::nullopt;
  const Handle token(opened);
  // TokenUser answers a TOKEN_USER whose Sid points to bytes behind it in the same buffer, so room
  // for the longest id follows.
  struct {
    TOKEN_USER user;
    BYTE id[SECURITY_MAX_SID_SIZE];
  } answer;
  DWORD size = 0;
  wchar_t* text = nullptr;
  if (!GetTokenInformation(token.get(), TokenUser, &answer, sizeof answer, &size) ||
      !ConvertSidToStringSidW(answer.user.User.Sid, &text))
    return std::nullopt;
  const std::wstring id = text;
  LocalFree(text);
  return id;
}

}  // namespace

std::wstring to_wide(std::string_view text) {
  const int size = static_cast<int>(text.size());
  // A byte of UTF-8 gives at most one UTF-16 unit, so the text's own length is enough; resize then
  // cuts off what wasn't used.
  std::wstring wide(text.size(), L'\0');
  wide.resize(MultiByteToWideChar(CP_UTF8, 0, text.data(), size, wide.data(), size));
  return wide;
}

std::string from_wide(std::wstring_view text) {
  const int size = static_cast<int>(text.size());
  // One UTF-16 unit takes at most 3 bytes; a surrogate pair is two units but 4 bytes, well within
  // the 6 reserved for it.
  std::string bytes(3 * text.size(), '\0');
  bytes.resize(WideCharToMultiByte(CP_UTF8, 0, text.data(), size, bytes.data(), 3 * size, nullptr, nullptr));
  return bytes;
}

std::optional<std::wstring> wide_answer(const std::function<DWORD(wchar_t*, DWORD)>& call) {
  std::wstring text(MAX_PATH, L'\0');
  while (true) {
    SetLastError(ERROR_SUCCESS);  // an empty text and a failure both answer 0
    const DWORD length = call(text.data(), static_cast<DWORD>(text.size()));
    if (length == 0 && GetLastError() != ERROR_SUCCESS) return std::nullopt;
    if (length < text.size()) return text.substr(0, length);
    // A length that doesn't fit is either the size needed or, from calls that cut the text off,
    // the size of the buffer. One more makes the buffer grow in both cases: 260 becomes 261, and
    // 300 becomes 301.
    text.resize(length + 1);
  }
}

std::error_code last_error() {
  // Has to come before any other call to Windows, which could overwrite the thread's error.
  switch (const DWORD code = GetLastError()) {
    case ERROR_FILE_NOT_FOUND:
    case ERROR_PATH_NOT_FOUND:
    case ERROR_INVALID_DRIVE: return make_error_code(std::errc::no_such_file_or_directory);
    case ERROR_FILE_EXISTS:
    case ERROR_ALREADY_EXISTS: return make_error_code(std::errc::file_exists);
    case ERROR_ACCESS_DENIED: return make_error_code(std::errc::permission_denied);
    case ERROR_SHARING_VIOLATION:
    case ERROR_LOCK_VIOLATION:
    case ERROR_USER_MAPPED_FILE: return make_error_code(std::errc::device_or_resource_busy);
    default: return {static_cast<int>(code), std::system_category()};
  }
}

std::error_code while_held(const std::function<std::error_code()>& call) {
  // The call is made at least once and may be made many times, so it has to bear repetition. Any
  // other result, success included, ends the loop at once; after two seconds the busy error itself
  // is answered.
  for (const ULONGLONG start = GetTickCount64();; Sleep(kPauseMs)) {
    const std::error_code error = call();
    if (error != std::errc::device_or_resource_busy || GetTickCount64() - start >= kPatienceMs) return error;
  }
}

std::filesystem::file_time_type file_time_of(std::int64_t ticks) {
  constexpr std::int64_t kUntil1970 = 116'444'736'000'000'000;
  constexpr std::int64_t kLatest = INT64_MAX / 100;  // the clock counts nanoseconds
  // Times before 1970 become 1970, and late ones stop where the multiplication by 100 would
  // overflow. One second after 1970 is 10,000,000 ticks past kUntil1970, which gives 1,000,000,000
  // ns.
  const std::chrono::nanoseconds since_1970(std::clamp<std::int64_t>(ticks - kUntil1970, 0, kLatest) * 100);
  return std::chrono::file_clock::from_sys(std::chrono::sys_time<std::chrono::nanoseconds>(since_1970));
}

std::wstring native_path(const std::filesystem::path& path) {
  constexpr std::size_t kLongest = MAX_PATH - 12;  // of a folder without the prefix
  // Behind the prefix Windows no longer resolves relative parts, so the path must be absolute
  // first.
  const std::wstring full = absolute_path(path).native();
  if (full.size() < kLongest || full.starts_with(LR"(\\?\)")) return full;
  // A network path loses one of its two backslashes: \\server\share becomes \\?\UNC\server\share,
  // while C:\a becomes \\?\C:\a.
  return full.starts_with(LR"(\\)") ? LR"(\\?\UNC)" + full.substr(1) : LR"(\\?\)" + full;
}

Handle open_existing(const std::filesystem::path& path, DWORD access, DWORD flags) {
  // Without FILE_FLAG_BACKUP_SEMANTICS CreateFileW refuses to open folders.
  return Handle(CreateFileW(native_path(path).c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                            nullptr, OPEN_EXISTING, flags | FILE_FLAG_BACKUP_SEMANTICS, nullptr));
}

std::optional<AccessList> AccessList::only_this_user() {
  const std::optional<std::wstring> user = this_users_id();
  if (!user) return std::nullopt;
  // Protected from what the folder hands down; everything for the user, also in what a folder will hold.
  const std::wstring text = L"D:P(A;OICI;FA;;;" + *user + L")";
  PSECURITY_DESCRIPTOR descriptor = nullptr;
  ULONG size = 0;
  if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(text.c_str(), SDDL_REVISION_1, &descriptor, &size))
    return std::nullopt;
  AccessList list;
  // The descriptor is self-relative, one block with offsets instead of pointers, so its bytes can
  // be copied and the system's block freed.
  list.descriptor_.assign(static_cast<const char*>(descriptor), size);
  LocalFree(descriptor);
  return list;
}

AccessList AccessList::of(const std::filesystem::path& file) {
  const std::wstring name = native_path(file);
  DWORD size = 0;
  // This first call has no buffer and serves to learn the size.
  GetFileSecurityW(name.c_str(), DACL_SECURITY_INFORMATION, nullptr, 0, &size);
  AccessList list;
  list.descriptor_.resize(size);
  if (!GetFileSecurityW(name.c_str(), DACL_SECURITY_INFORMATION, list.descriptor_.data(), size, &size)) return {};
  return list;
}

SECURITY_ATTRIBUTES AccessList::attributes() {
  // The answer points into this object, which therefore has to outlive the call that makes the
  // file. A null descriptor stands for the default, inheriting from the folder.
  return {sizeof(SECURITY_ATTRIBUTES), descriptor_.empty() ? nullptr : descriptor_.data(), FALSE};
}
