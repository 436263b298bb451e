#include "core/system/paths.h"
#include "core/system/win32.h"

namespace fs = std::filesystem;

namespace {

bool is_separator(wchar_t c) { return c == L'\\' || c == L'/'; }

/// The files and folders of a sync client are reparse points too, but lead nowhere else.
bool is_link(const fs::path& reparse_point) {
  const Handle entry = open_existing(reparse_point, FILE_READ_ATTRIBUTES, FILE_FLAG_OPEN_REPARSE_POINT);
  FILE_ATTRIBUTE_TAG_INFO info{};
  if (entry) GetFileInformationByHandleEx(entry.get(), FileAttributeTagInfo, &info, sizeof info);
  return info.ReparseTag == 0 || IsReparseTagNameSurrogate(info.ReparseTag);  // one that doesn't tell isn't entered
}

/// Of something that exists.
std::optional<fs::path> final_path(const fs::path& path) {
  const Handle entry = open_existing(path, FILE_READ_ATTRIBUTES);
  if (!entry) return std::nullopt;
  const std::optional<std::wstring> name =
      wide_answer([&](wchar_t* buffer, DWORD size) { return GetFinalPathNameByHandleW(entry.get(), buffer, size, 0); });
  if (!name) return std::nullopt;
  // A file that was replaced since it was opened has moved to where the file system keeps deleted ones.
  FILE_STANDARD_INFO info{};
  if (GetFileInformationByHandleEx(entry.get(), FileStandardInfo, &info, sizeof info) && info.DeletePending)
    return std::nullopt;
  if (name->starts_with(LR"(\\?\UNC\)")) return L"\\" + name->substr(7);
  return name->starts_with(LR"(\\?\)") ? name->substr(4) : *name;
}

/// Asks the folder: an open handle of the file would keep others from replacing it.
fs::path name_on_disk(const fs::path& path) {
  const fs::path name = path.filename();
  if (name.native().find_first_of(L"*?<>\"") != std::wstring::npos) return name;
  WIN32_FIND_DATAW found;
  const HANDLE search = FindFirstFileW(native_path(path).c_str(), &found);
  if (search == INVALID_HANDLE_VALUE) return name;
  FindClose(search);
  return found.cFileName;
}

}  // namespace

EntryKind entry_kind(const fs::path& path) {
  const std::wstring name = native_path(path);
  if (name.starts_with(LR"(\\.\)")) return EntryKind::other;  // what NUL and COM1 become
  const DWORD attributes = GetFileAttributesW(name.c_str());
  if (attributes == INVALID_FILE_ATTRIBUTES) return EntryKind::missing;
  if ((attributes & FILE_ATTRIBUTE_REPARSE_POINT) && is_link(path)) return EntryKind::link;
  return attributes & FILE_ATTRIBUTE_DIRECTORY ? EntryKind::folder : EntryKind::file;
}

std::optional<fs::file_time_type> changed_at(const fs::path& path) {
  // What the folder has noted is out of date while the file is open for writing.
  const Handle entry = open_existing(path, FILE_READ_ATTRIBUTES);
  FILE_BASIC_INFO info{};
  if (!entry || !GetFileInformationByHandleEx(entry.get(), FileBasicInfo, &info, sizeof info)) return std::nullopt;
  return file_time_of(info.LastWriteTime.QuadPart);
}

bool is_absolute_path(const fs::path& path) {
  const std::wstring& text = path.native();
  return path.is_absolute() || (text.size() > 2 && is_separator(text[0]) && is_separator(text[1]));
}

fs::path absolute_path(const fs::path& path) {
  return wide_answer([&](wchar_t* buffer, DWORD size) { return GetFullPathNameW(path.c_str(), size, buffer, nullptr); })
      .value_or(path.native());
}

fs::path real_path(const fs::path& path) {
  const fs::path full = absolute_path(path);
  const EntryKind kind = entry_kind(full);
  if (kind == EntryKind::other) return full;
  if (kind == EntryKind::folder || kind == EntryKind::link) {
    for (int tries = 0; tries < 3; ++tries)
      if (const std::optional<fs::path> found = final_path(full)) return *found;
    return full;
  }
  // The library takes "\\server" for a folder of the current drive: a path ends at its share.
  const std::wstring folder = full.parent_path().native();
  const bool is_server = folder.starts_with(LR"(\\)") && folder.find(L'\\', 2) == std::wstring::npos;
  if (is_server || !full.has_relative_path()) return full;
  return real_path(folder) / name_on_disk(full);
}

std::string folded_name(std::string_view name) {
  // Letter by letter and in no language's way, as the file system does it.
  const std::wstring wide = to_wide(name);
  std::wstring folded = wide;
  const int size = static_cast<int>(wide.size());
  LCMapStringW(LOCALE_INVARIANT, LCMAP_UPPERCASE, wide.data(), size, folded.data(), size);
  return from_wide(folded);
}

std::error_code make_private_folder(const fs::path& path) {
  std::optional<AccessList> list = AccessList::only_this_user();
  if (!list) return make_error_code(std::errc::permission_denied);
  SECURITY_ATTRIBUTES attributes = list->attributes();
  return CreateDirectoryW(native_path(path).c_str(), &attributes) ? std::error_code() : last_error();
}

std::error_code rename_entry(const fs::path& from, const fs::path& to) {
  const std::wstring old_name = native_path(from), new_name = native_path(to);
  return while_held(
      [&] { return MoveFileExW(old_name.c_str(), new_name.c_str(), 0) ? std::error_code() : last_error(); });
}

std::error_code remove_entry(const fs::path& path) {
  const std::wstring name = native_path(path);
  const DWORD attributes = GetFileAttributesW(name.c_str());
  if (attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_READONLY))
    SetFileAttributesW(name.c_str(), FILE_ATTRIBUTE_NORMAL);
  const bool is_folder = attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
  const std::error_code error = while_held([&] {
    return (is_folder ? RemoveDirectoryW(name.c_str()) : DeleteFileW(name.c_str())) ? std::error_code() : last_error();
  });
  return error == std::errc::no_such_file_or_directory ? std::error_code() : error;
}
