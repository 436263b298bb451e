/*
 * Keeps exported files from overwriting what somebody else has made or changed. A notes file in
 * the settings folder holds, by path, the hash of what was written and the design it belongs to; a
 * file whose hash no longer matches counts as changed and is kept as a .bak. The free functions
 * and let_write wrap a step with copies made before it and tidied after it. DesignFiles instead
 * picks free names, clears the way and writes itself, and puts its notes down when it is
 * destroyed. A second file maps designs to the names they were later saved as.
 */
#include "bridge/common/design_files.h"

#include <algorithm>
#include <utility>

#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/log.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

fs::path notes_path(const HandlerContext& context) { return context.settings_dir() / "design-files.json"; }

fs::path saved_path(const HandlerContext& context) { return context.settings_dir() / "saved-designs.json"; }

// Absolute and folded, so that different spellings of one path find the same note. Every lookup in
// the notes has to go through here.
std::string key_of(const fs::path& path) { return folded_name(path_text(absolute_path(path))); }

// The added slash keeps "c:/out2" from counting as below "c:/out".
bool is_below(const std::string& path, const std::string& folder) { return path.starts_with(folder + "/"); }

/// By path: {"content", "design"}. A file that the caller has named himself has no design.
Json read_notes(const HandlerContext& context) { return read_json_file(notes_path(context)).value_or(Json::object()); }

/// What tells a file from a changed one; null when there is none that can be read.
Json content_of(const FileText& file) { return file ? Json(sha256_hex(file.text)) : Json(); }

// The change runs first and then every note whose path doesn't exist is dropped, within the same
// update. So a file or folder must exist by the time its note is made, or the note is lost at
// once.
void change_notes(const HandlerContext& context, const std::function<void(Json&)>& change) {
  const std::string problem = update_json_file(notes_path(context), [&](Json& notes) {
    change(notes);
    Json there = Json::object();
    for (const auto& [path, note] : notes.members())
      if (entry_kind(path) != EntryKind::missing) there.set(path, note);
    notes = std::move(there);
  });
  // A file that isn't noted counts as the user's, so nothing is lost.
  if (!problem.empty()) log_line("design-files.json: " + problem);
}

/// Asked about a file that is still as the program wrote it, with its note.
using MayReplace = std::function<bool(const Json& note)>;

/// A file before the step that may write it.
struct Earlier {
  // `content` is the hash from before the step, null without a file; it is what tells afterwards
  // whether the step changed anything.
  std::string path;
  Json content = {};
  std::string copy = {};  // empty where it may be replaced
};

/// Copies the file unless it may be replaced. Empty on success, else what went wrong.
std::string copy_before_step(Earlier& file, const Json& notes, const MayReplace& may_replace) {
  const FileText old = read_file(file.path);
  file.content = content_of(old);
  const Json& note = notes[key_of(file.path)];
  // No copy is needed where nothing is there, or where the file is still as noted and may_replace
  // agrees. A file edited by hand has another hash and is copied, whoever's design it was.
  if (!old || (file.content == note["content"] && may_replace(note))) return {};
  // Set before the write, because keeping_copies names this path in its reply when the copy fails.
  file.copy = path_text(free_path(file.path + ".bak"));
  return write_file(file.copy, old.text);
}

/// After the step, which has left the file with this content: the copy goes where nothing was changed, and back to its
/// place where the file was only removed. Answers whether it stays as a copy.
bool tidy_copy(const Earlier& file, const Json& content) {
  if (file.copy.empty()) return false;
  if (content == file.content) {
    remove_entry(file.copy);
    return false;
  }
  // A null content means that the step removed the file and wrote no new one. rename_entry answers
  // an error, so `!` means it worked; if it fails, the copy stays and is reported.
  const bool is_back = content.is_null() && !rename_entry(file.copy, file.path);
  return !is_back;
}

/// Runs the step with copies of the files that it mustn't replace. What it writes is noted as that design's.
Json keeping_copies(HandlerContext& context, const std::vector<std::string>& paths, const Json& design,
                    const MayReplace& may_replace, const std::function<Json()>& step) {
  // All copies are made before the step runs. If one fails, the step doesn't run at all and the
  // reply says which copy couldn't be written.
  const Json notes = read_notes(context);
  std::vector<Earlier> files;
  for (const std::string& path : paths) {
    // Relative paths are passed over: they get neither a copy nor a note.
    if (!is_absolute_path(path)) continue;
    Earlier& file = files.emplace_back(Earlier{path});
    if (const std::string problem = copy_before_step(file, notes, may_replace); !problem.empty())
      return write_failed(file.copy, problem);
  }

  Json reply = step();
  Json written = Json::object(), copies = Json::array();
  for (const Earlier& file : files) {
    const Json content = content_of(read_file(file.path));
    // Only what the step really changed is noted. Otherwise a user's file that the step left alone
    // would be taken for the program's own and could be replaced next time.
    if (!content.is_null() && content != file.content)
      written.set(key_of(file.path), Json::object({{"content", content}, {"design", design}}));
    if (tidy_copy(file, content)) copies.push_back(file.copy);
  }
  if (!written.empty()) change_notes(context, [&](Json& all) { all.merge(written); });
  add_copies(Json::object({{"keptCopies", copies}}), reply);
  return reply;
}

}  // namespace

Json keeping_changes(HandlerContext& context, const std::vector<std::string>& paths,
                     const std::function<Json()>& step) {
  // Any file that is still as noted may be replaced, whichever design it was for. The new note has
  // a null design, since the caller chose the path himself.
  return keeping_copies(
      context, paths, {}, [](const Json&) { return true; }, step);
}

Json write_keeping_changes(HandlerContext& context, const std::string& path, std::string_view bytes) {
  // Made absolute for keeping_copies, which skips relative paths; the reply gives the path as the
  // caller wrote it.
  return keeping_changes(context, {path_text(absolute_path(path))}, [&] {
    const std::string problem = write_file(path, bytes);
    return problem.empty() ? success({{"path", path}}) : write_failed(path, problem);
  });
}

void add_copies(const Json& step, Json& reply) {
  if (step["keptCopies"].empty()) return;
  // Adds to the copies that are already in the reply, so several steps can report into one.
  Json copies = reply["keptCopies"].is_array() ? reply["keptCopies"] : Json::array();
  for (const Json& copy : step["keptCopies"].items()) copies.push_back(copy);
  reply.set("keptCopies", copies);
}

void note_saved_as(HandlerContext& context, const std::string& design, const std::string& saved) {
  // A design without an absolute path has no file yet, so there is nothing to follow from.
  if (!is_absolute_path(design) || design == saved) return;
  const std::string problem = update_json_file(saved_path(context), [&](Json& all) {
    // The new entry is put in first and the old one for the same design skipped in the loop, so
    // the latest save wins. Entries whose design file has gone are dropped on the way.
    Json there = Json::object({{design, saved}});
    for (const auto& [path, key] : all.members())
      if (path != design && entry_kind(path) != EntryKind::missing) there.set(path, key);
    all = std::move(there);
  });
  if (!problem.empty()) log_line("saved-designs.json: " + problem);
}

std::string latest_design(const HandlerContext& context, const std::string& design) {
  return text_member(read_json_file(saved_path(context)).value_or(Json::object()), design, design);
}

// The saved names are read once, so a save during this object's life isn't seen. An answer without
// a design is known by its board, and failing that by "?".
DesignFiles::DesignFiles(HandlerContext& context, const Json& answer)
    : context_(context),
      saved_as_(read_json_file(saved_path(context)).value_or(Json::object())),
      design_(text_member(answer, "design", text_member(answer, "boardId", "?"))),
      document_id_(text_member(answer, "documentId", "?")) {}

DesignFiles::~DesignFiles() {
  // A destructor that lets an exception out ends the program, so a failure is only logged. The
  // files are then without notes and count as the user's.
  try {
    if (!written_.empty()) change_notes(context_, [&](Json& notes) { notes.merge(written_); });
  } catch (const std::exception& error) {
    log_line(std::string("design-files.json: ") + error.what());
  }
}

bool DesignFiles::is_of(const std::string& design) const {
  // Both sides are led to their latest name: after A was saved as B, notes under A and under B
  // belong to the same design.
  const auto latest_key = [&](const std::string& key) { return text_member(saved_as_, key, key); };
  // One that had no file yet was known by its document.
  return latest_key(design) == latest_key(design_) || design.ends_with(document_id_);
}

std::string DesignFiles::free_folder(const std::string& wanted, const Json& notes) const {
  const auto is_taken = [&](const std::string& candidate) {
    // A folder is taken when it, or anything below it, is noted for another design; is_others
    // decides that for each note.
    return std::ranges::any_of(notes.members(), [&](const auto& entry) {
      const std::string key = key_of(candidate);
      return (entry.first == key || is_below(entry.first, key)) && is_others(entry.second);
    });
  };
  std::string chosen = wanted;
  // Counts from 2 and always from the wanted name: "out", "out-2", "out-3".
  for (int number = 2; is_taken(chosen); ++number) chosen = fill("{}-{}", {wanted, std::to_string(number)});
  return chosen;
}

std::string DesignFiles::folder(const Json& args, const std::string& folder) {
  const std::string wanted = export_output_dir(context_, args, folder);
  // A folder that the caller named is used as it is, without looking for a free one and without a
  // note.
  if (arg_path(args, "outputDir")) return wanted;
  // Chosen once outside the update as well, so that there is a usable answer even if the notes
  // can't be changed.
  std::string chosen = free_folder(wanted, read_notes(context_));
  change_notes(context_, [&](Json& notes) {
    chosen = free_folder(wanted, notes);  // another verb may have taken it meanwhile
    std::error_code error;
    // Has to happen inside the change: change_notes drops notes of paths that don't exist, and
    // this folder's would be among them.
    fs::create_directories(chosen, error);  // whoever writes there will say what is wrong
    notes.set(key_of(chosen), Json::object({{"design", design_}}));
  });
  return chosen;
}

std::string DesignFiles::path(const std::string& wanted) const {
  const Json notes = read_notes(context_);
  const fs::path first = wanted;
  fs::path chosen = first;
  // The number goes before the extension and always onto the first name, so "board.step" is
  // followed by "board-2.step" and "board-3.step", never "board-2-3.step".
  for (int number = 2; is_others(notes[key_of(chosen)]); ++number) {
    fs::path name = first.stem();
    name += "-" + std::to_string(number);
    name += first.extension();
    chosen.replace_filename(name);
  }
  return path_text(chosen);
}

std::vector<std::string> DesignFiles::others_in(const std::string& folder) const {
  const Json notes = read_notes(context_);
  std::vector<std::string> names;
  std::error_code ignored;
  // With the error code a folder that doesn't exist gives no entries instead of an exception.
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored))
    if (is_others(notes[key_of(entry.path())])) names.push_back(path_text(entry.path().filename()));
  // Directories list their entries in no fixed order.
  std::ranges::sort(names);
  return names;
}

void DesignFiles::clear(const std::vector<fs::path>& earlier) {
  // What this object wrote reaches the notes file only in the destructor, so it is merged in here.
  // Without that, a second write to the same path would keep the first as somebody else's.
  const Json notes = read_notes(context_).merge(written_);
  for (const fs::path& path : earlier) {
    if (entry_kind(path) != EntryKind::file) continue;
    const Json& note = notes[key_of(path)];
    const FileText file = read_file(path);
    std::error_code error;
    // Removed only if it is this design's and unchanged since; everything else is renamed to a
    // free .bak name. The first failure throws, with the earlier paths already cleared.
    if (file && content_of(file) == note["content"] && is_own(note)) {
      error = remove_entry(path);
    } else {
      const fs::path copy = free_path(path_text(path) + ".bak");
      error = rename_entry(path, copy);
      if (!error) copies_.push_back(path_text(copy));
    }
    if (error) throw Refusal{write_failed(path_text(path), problem_text(error))};
  }
}

void DesignFiles::clear_others(const std::string& path) {
  if (is_others(read_notes(context_)[key_of(path)])) clear({path});
}

void DesignFiles::write(const std::string& path, std::string_view text) {
  clear({path});
  if (const std::string problem = write_file(path, text); !problem.empty()) throw Refusal{write_failed(path, problem)};
  // Noted only after the write has worked, with the hash of the very text, so that a later clear
  // recognises the file.
  written_.set(key_of(path), Json::object({{"content", sha256_hex(text)}, {"design", design_}}));
}

void DesignFiles::tell(Json& reply) const {
  if (copies_.empty()) return;
  add_copies(Json::object({{"keptCopies", copies_}}), reply);
  // The sentence is added only where the reply already has a list of notes; keptCopies is there
  // either way.
  if (Json notes = reply["notes"]; notes.is_array()) {
    notes.push_back("What somebody else had written there isn't in the new ones, only in these copies: " +
                    join(text_items(copies_), ", "));
    reply.set("notes", notes);
  }
}

Json DesignFiles::let_write(const std::vector<std::string>& paths, const std::function<Json()>& step) {
  // For steps that write their files themselves. Stricter than keeping_changes: an unchanged file
  // of another design is copied too. The notes are made right after the step and don't wait for
  // the destructor.
  return keeping_copies(
      context_, paths, design_, [&](const Json& note) { return is_own(note); }, step);
}
