/*
 * Reads files whole or from near their end, and replaces them through a temporary file that is
 * moved over the target. The public write functions differ in the options they hand to
 * replace_file: access rights, waiting for the disk, or the old text that must still be there.
 * Functions that keep backups or number file names build on these. For a read-modify-write,
 * FileLock joins a mutex for this process's threads with a lock file for other processes, and
 * update_json_file holds it from the read to the write. Problems come back as text, with an empty
 * one for success.
 */
#include "core/system/files.h"

#include <atomic>
#include <charconv>
#include <map>
#include <mutex>

#include "core/base/hashes.h"
#include "core/base/json.h"
#include "core/system/clock.h"
#include "core/system/native_file.h"
#include "core/system/paths.h"
#include "core/system/process.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kTemporaryMark = ".tmp-";  // then the process id, "-" and a number
constexpr const char* kFolder = "it is a folder";
constexpr const char* kDevice = "it is a device or a pipe";

FileText not_read(std::error_code error) {
  if (error == std::errc::is_a_directory) return {ReadStatus::unreadable, {}, kFolder};
  if (error == std::errc::not_supported) return {ReadStatus::unreadable, {}, kDevice};
  // A path that leads through a plain file, as if that were a folder, names nothing that exists,
  // so it counts as missing too.
  const bool missing = error == std::errc::no_such_file_or_directory || error == std::errc::not_a_directory;
  return {missing ? ReadStatus::missing : ReadStatus::unreadable, {}, problem_text(error)};
}

// A last_bytes of 0 means the whole file. Otherwise the text starts after the first line break
// found in the tail: the last 4 bytes of "ab\ncd\n" are "\ncd\n", which leaves "cd\n".
FileText read_from(const fs::path& path, std::size_t last_bytes) {
  NativeFile file(path, FileUse::read);
  const std::uint64_t start = last_bytes > 0 && file.size() > last_bytes ? file.size() - last_bytes : 0;
  std::string text;
  // The size only reserves room; the loop reads on until nothing more comes, so a file that has
  // grown since is still read to its end.
  text.reserve(file.size() - start);
  char buffer[65536];
  while (const std::size_t count = file.read(start + text.size(), buffer, sizeof buffer)) text.append(buffer, count);
  if (file.error()) return not_read(file.error());
  if (start > 0) text.erase(0, text.find('\n') + 1);  // drops nothing when there is no line break
  return {ReadStatus::ok, std::move(text), {}};
}

// Entries are never removed, and a map's elements stay where they are when others are added, so
// the reference stays valid after the guard is released. The map is never destroyed either, so
// threads can still use it while the program ends.
std::mutex& mutex_of(const std::string& path) {
  static std::mutex guard;
  static std::map<std::string, std::mutex>* const mutexes = new std::map<std::string, std::mutex>;
  const std::lock_guard lock(guard);
  return (*mutexes)[path];
}

/// The process that a temporary file's name tells of, after the mark; 0 when the name is somebody else's.
std::uint32_t writer_of(std::string_view ending) {
  const char* const end = ending.data() + ending.size();
  std::uint32_t pid = 0, number = 0;
  const char* const dash = std::from_chars(ending.data(), end, pid).ptr;
  // "812-3" gives 812. The number must be above 0 because from_chars also stops at the end for
  // "812-", where it finds no digits and leaves 0; replace_file counts from 1.
  const bool ours = dash != end && *dash == '-' && std::from_chars(dash + 1, end, number).ptr == end && number > 0;
  return ours ? pid : 0;
}

/// A program that is killed while it writes leaves its temporary file.
void remove_leftovers(const fs::path& start) {
  for (const std::string& ending : name_endings(start))
    if (const std::uint32_t pid = writer_of(ending); pid != 0 && !process_is_running(pid))
      remove_entry(fs::path(start) += ending);
}

// Asked before anything is written, because moving a new file over a protected one can succeed
// where writing into it would not.
std::string why_not_replaceable(const fs::path& target) {
  const EntryKind kind = entry_kind(target);
  if (kind == EntryKind::folder) return kFolder;
  if (kind == EntryKind::other) return kDevice;
  return is_write_protected(target) ? "Permission denied: the file is write-protected" : "";
}

struct WriteOptions {
  FileAccess access = {};  // without a word the file keeps its own
  bool waits_for_disk = true;
  std::optional<std::string_view> old = std::nullopt;  // what is replaced, and nothing else
};

// Follows links first, so that the file behind a link is replaced and the link stays. The
// temporary file lies in the target's folder, which lets the move be a rename within one file
// system. The process id and the counter keep the names of parallel writers apart.
std::string replace_file(const fs::path& path, std::string_view bytes, WriteOptions options) {
  static std::atomic<std::uint32_t> counter{0};
  const fs::path target = real_path(path);
  if (std::string refusal = why_not_replaceable(target); !refusal.empty()) return refusal;
  std::error_code error;
  fs::create_directories(target.parent_path(), error);
  const fs::path start = fs::path(target) += kTemporaryMark;
  remove_leftovers(start);

  const fs::path temporary = fs::path(start) += std::to_string(process_id()) + "-" + std::to_string(++counter);
  // Without a file named by the caller, the new one takes after the file it replaces.
  if (options.access.like.empty()) options.access.like = target;
  remove_entry(temporary);  // of an ended process that had this one's id
  NativeFile file(temporary, FileUse::create, options.access);
  file.write(bytes);
  if (options.waits_for_disk) file.wait_for_disk();
  error = file.close();
  // Compared after the writing and the wait for the disk, close to the move, so that a save during
  // those slow steps is noticed. The target then stays as it is, and the temporary file is
  // removed.
  const bool is_saved_meanwhile = !error && options.old && read_file(target).text != *options.old;
  if (!error && !is_saved_meanwhile) error = move_over(temporary, target);
  if (error || is_saved_meanwhile) remove_entry(temporary);
  return is_saved_meanwhile ? kSavedMeanwhile : problem_text(error);
}

std::error_code append_to(const fs::path& path, std::string_view bytes) {
  NativeFile file(path, FileUse::append);
  file.write(bytes);
  return file.close();
}

/// `stem.ext`, `stem-2.ext`, `stem-3.ext` …: the first that fits.
fs::path first_numbered(const fs::path& wanted, const std::function<bool(const fs::path&)>& fits) {
  fs::path path = wanted;
  for (int number = 2; !fits(path); ++number) {
    // Starts from the wanted name each time, so that "a.txt" leads to "a-2.txt" and then
    // "a-3.txt", not to "a-2-3.txt".
    path = wanted.parent_path() / wanted.stem();
    path += "-" + std::to_string(number) + wanted.extension().string();
  }
  return path;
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
  return replace_file(path, bytes, {.access = {.only_this_user = true}});
}
std::string write_file_copy(const fs::path& path, std::string_view bytes) {
  return replace_file(path, bytes, {.waits_for_disk = false});
}

std::string write_changed_file(const fs::path& path, std::string_view bytes, std::string_view old) {
  return replace_file(path, bytes, {.old = old});
}

// Gives up after five tries and then answers kSavedMeanwhile itself; any other answer, success
// included, ends the loop at once. The change must read the file anew each time it is called.
std::string with_latest_file(const std::function<std::string()>& change) {
  std::string problem = kSavedMeanwhile;
  for (int tries = 0; tries < 5 && problem == kSavedMeanwhile; ++tries) problem = change();
  return problem;
}

std::string write_file_and_backup(const fs::path& path, std::string_view bytes, const fs::path& backup,
                                  std::string_view old) {
  // Without this check, a write that is bound to be refused would already have replaced the
  // backup.
  std::string problem = why_not_replaceable(real_path(path));  // then the earlier backup stays too
  if (problem.empty()) problem = replace_file(backup, old, {.access = {.like = path}});
  return problem.empty() ? write_changed_file(path, bytes, old) : problem;
}

KeptFile write_file_keeping_old(const fs::path& path, std::string_view bytes) {
  const FileText old = read_file(path);
  // What can't be read can't be backed up, so it isn't overwritten either.
  if (old.status == ReadStatus::unreadable) return {old.problem, {}};
  if (!old || old.text == bytes) return {write_file(path, bytes), {}};
  // By the second time, only the earlier backup may hold the work.
  const std::string backup = path_text(free_path(path_text(path) + ".bak"));
  std::string problem = write_file_and_backup(path, bytes, backup, old.text);
  // Starts over with the newly saved text. The backup just made stays, so the next round finds
  // another free name.
  if (problem == kSavedMeanwhile) return write_file_keeping_old(path, bytes);
  return problem.empty() ? KeptFile{{}, backup} : KeptFile{std::move(problem), {}};
}

std::string append_line(const fs::path& path, std::string_view line) {
  const std::string whole = std::string(line) + '\n';
  std::error_code error = append_to(path, whole);
  // The folder is made only when the first try fails for want of it, which spares the usual case
  // the extra work.
  if (error == std::errc::no_such_file_or_directory) {
    fs::create_directories(path.parent_path(), error);
    if (!error) error = append_to(path, whole);
  }
  return problem_text(error);
}

fs::path free_path(const fs::path& wanted) {
  return first_numbered(wanted, [](const fs::path& path) { return entry_kind(path) == EntryKind::missing; });
}

fs::path path_to_hold(const fs::path& wanted, std::string_view bytes) {
  return first_numbered(wanted, [&](const fs::path& path) {
    return entry_kind(path) == EntryKind::missing || read_file(path).text == bytes;
  });
}

// Members are destroyed in reverse order: the lock file is let go first and the mutex after it, so
// the next thread here doesn't meet this one's file lock.
struct FileLock::Held {
  std::unique_lock<std::mutex> threads;
  NativeFile processes;
};

FileLock::FileLock(const fs::path& path) {
  // Resolving links and folding the name brings different spellings of one file to the same key,
  // and so to the same mutex and lock file.
  const std::string key = folded_name(path_text(real_path(path)));
  std::unique_lock threads(mutex_of(key));
  // The lock file lies in the temporary folder: users' folders stay clean, and
  // read-only ones can be locked too.
  const fs::path folder = lock_folder();
  (void)make_private_folder(folder);  // mostly it is there
  held_.reset(new Held{std::move(threads), NativeFile(folder / std::to_string(siphash13(key)), FileUse::lock)});
}

// Defined here because the header only declares Held, and unique_ptr needs the whole type to
// delete it.
FileLock::~FileLock() = default;

// The change runs while the lock is held, so it must not lock the same file again: the thread
// would wait for itself.
std::string update_json_file(const fs::path& path, const std::function<void(Json&)>& change, bool pretty) {
  const FileLock lock(path);
  const FileText file = read_file(path);
  if (file.status == ReadStatus::unreadable) return file.problem;
  Json content = Json::object();
  if (file) {
    const std::string_view text = without_byte_order_mark(file.text);
    std::optional<Json> parsed = parse_json(text);
    if (parsed && parsed->is_object()) {
      // An empty file, or one with just a byte-order mark, starts as {} without a copy. JSON that
      // isn't an object, such as a list, is put aside like text that doesn't parse.
      content = std::move(*parsed);
    } else if (!text.empty()) {
      fs::path aside = path;
      aside += ".damaged-" + local_time_text(now_secs(), "%Y%m%d-%H%M%S");
      // If the copy can't be written, the damaged file stays untouched and the change isn't run.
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
