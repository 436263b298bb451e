// Files: one way to read, one way to write, and locks for read-modify-write.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class Json;

enum class ReadStatus { ok, missing, unreadable };

struct FileText {
  ReadStatus status = ReadStatus::missing;
  std::string text;
  std::string problem;  // the system's words, when unreadable

  explicit operator bool() const { return status == ReadStatus::ok; }
};

/// Why a file could not be read, a missing one too.
inline std::string read_problem(const FileText& file) {
  return file.status == ReadStatus::missing ? "No such file or directory" : file.problem;
}

/// The whole file as bytes.
FileText read_file(const std::filesystem::path& path);
/// The last `bytes` bytes at most, from the start of a line.
FileText read_file_tail(const std::filesystem::path& path, std::size_t bytes);
/// The file as JSON, a leading byte-order mark skipped; nothing when it is missing, unreadable or no JSON.
std::optional<Json> read_json_file(const std::filesystem::path& path);
std::string_view without_byte_order_mark(std::string_view text);

/// Replaces the file in one step: a reader, and a program killed at any moment,
/// finds the old text or the new one. The folder is made when missing; the
/// file's mode and a link to it are kept; a write-protected file is refused.
/// Empty on success, else what went wrong.
[[nodiscard]] std::string write_file(const std::filesystem::path& path, std::string_view bytes);
/// The same for secrets: only this user can read the file, from its first byte on.
[[nodiscard]] std::string write_private_file(const std::filesystem::path& path, std::string_view bytes);
/// The same for copies that can be made again: quicker, since it doesn't wait for the disk.
[[nodiscard]] std::string write_file_copy(const std::filesystem::path& path, std::string_view bytes);
/// What writes that replace the `old` text answer when the file holds another: it stays, and is to be read anew.
inline constexpr const char* kSavedMeanwhile = "somebody has saved the file meanwhile";
/// For a file that the caller has read, as `old`, and changed.
[[nodiscard]] std::string write_changed_file(const std::filesystem::path& path, std::string_view bytes,
                                             std::string_view old);
/// Reads, changes and writes a file by `change`, anew where that answers kSavedMeanwhile.
[[nodiscard]] std::string with_latest_file(const std::function<std::string()>& change);
/// write_changed_file, after `old` has gone to `backup`, which nobody can read who can't read the file.
[[nodiscard]] std::string write_file_and_backup(const std::filesystem::path& path, std::string_view bytes,
                                                const std::filesystem::path& backup, std::string_view old);
struct KeptFile {
  std::string problem;                // why nothing was written; empty on success
  std::optional<std::string> backup;  // where the old content is, when there was other
};
/// For a file that may hold a user's work: what it held stays beside it as "NAME.bak", and after that "NAME-2.bak" …
[[nodiscard]] KeptFile write_file_keeping_old(const std::filesystem::path& path, std::string_view bytes);
/// Appends one line in one write, so that lines of several writers don't mix.
[[nodiscard]] std::string append_line(const std::filesystem::path& path, std::string_view line);
/// `stem.ext`, `stem-2.ext`, `stem-3.ext` …: the first that doesn't exist.
std::filesystem::path free_path(const std::filesystem::path& wanted);
/// The first of these that may be written without taking other content away.
std::filesystem::path path_to_hold(const std::filesystem::path& wanted, std::string_view bytes);

/// Holds a file's lock against other threads and other processes, from reading
/// to writing. The lock belongs to the file, however its path is spelled.
class FileLock {
 public:
  explicit FileLock(const std::filesystem::path& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  struct Held;
  std::unique_ptr<Held> held_;
};

/// Reads a JSON object, lets `change` edit it and writes it back, under the
/// file's lock. A missing file starts as {}; one that doesn't parse is copied
/// aside first ("prefs.json.damaged-…"); one that exists but can't be read is
/// left alone. Empty on success, else what went wrong.
[[nodiscard]] std::string update_json_file(const std::filesystem::path& path, const std::function<void(Json&)>& change,
                                           bool pretty = false);

/// Plain UTF-8 with "/" between folders, as answers and Fusion want it.
std::string path_text(const std::filesystem::path& path);
