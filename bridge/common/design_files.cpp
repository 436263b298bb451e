#include "bridge/common/design_files.h"

#include <algorithm>
#include <utility>

#include "bridge/common/output_files.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/log.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

/// Begins the design of a document that has no file yet: it ends with the document.
constexpr std::string_view kUnsaved = "unsaved:";

fs::path notes_path(const HandlerContext& context) { return context.settings_dir() / "design-files.json"; }

std::string key_of(const fs::path& path) { return folded_name(path_text(absolute_path(path))); }

/// "Amp 1" and "Amp_1" give files of one name.
std::string name_in_files(std::string_view document) { return lower(file_word(document)); }

bool is_below(const std::string& path, const std::string& folder) { return path.starts_with(folder + "/"); }

bool is_as_written(const fs::path& path, const Json& note) {
  const FileText file = read_file(path);
  return file && note["content"] == Json(sha256_hex(file.text));
}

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

}  // namespace

Json keeping_changes(HandlerContext& context, const std::string& path, const std::function<Json()>& write) {
  if (!is_absolute_path(path)) return write();
  const Json notes = read_json_file(notes_path(context)).value_or(Json::object());
  const FileText old = read_file(path);
  std::string copy;
  if (old && !is_as_written(path, notes[key_of(path)])) {
    copy = path_text(free_path(path + ".bak"));
    if (const std::string problem = write_file(copy, old.text); !problem.empty()) return write_failed(copy, problem);
  }

  Json reply = write();
  const FileText written = read_file(path);
  const bool is_old = old && written && written.text == old.text;
  if (written && !is_old)
    change_notes(context, [&](Json& all) {
      all.set(key_of(path), Json::object({{"content", sha256_hex(written.text)}}));
    });
  if (copy.empty()) return reply;
  if (is_old)
    remove_entry(copy);
  else if (written || rename_entry(copy, path))
    reply.set("keptCopies", Json::array({copy}));
  return reply;
}

DesignFiles::DesignFiles(HandlerContext& context, const Json& answer)
    : context_(context),
      design_(text_member(answer, "design", text_member(answer, "boardId", "?"))),
      name_(text_member(answer, "documentName", text_member(answer, "name", "board"))) {}

DesignFiles::Owner DesignFiles::owner(const Json& note) const {
  const std::string& design = note["design"].as_text();
  if (design == design_) return Owner::this_design;
  if (!design.starts_with(kUnsaved)) return design.empty() ? Owner::nobody : Owner::another;
  const auto open = list_open_documents(context_.addin_call());
  const bool is_open = !open || std::ranges::any_of(*open, [&](const Json& document) {
    return design.ends_with(document["documentId"].as_text());
  });
  return is_open ? Owner::another : Owner::nobody;
}

/// Of another design: a file of that design's name may stay beside this one's.
bool DesignFiles::is_in_the_way(const fs::path& path, const Json& note) const {
  const std::string other = name_in_files(note["name"].as_text());
  const bool bears_its_name = name_in_files(path_text(path.filename())).starts_with(other);
  return (!bears_its_name || other == name_in_files(name_)) && owner(note) == Owner::another;
}

std::string DesignFiles::folder(const Json& args, const std::string& folder) const {
  if (arg_path(args, "outputDir")) return export_output_dir(context_, args, folder);
  const std::string wanted = export_output_dir(context_, args, folder);
  std::string chosen;
  change_notes(context_, [&](Json& notes) {
    const auto is_others = [&](const std::string& candidate) {
      return std::ranges::any_of(notes.members(), [&](const auto& entry) {
        const std::string key = key_of(candidate);
        return (entry.first == key || is_below(entry.first, key)) && owner(entry.second) == Owner::another;
      });
    };
    chosen = wanted;
    for (int number = 2; is_others(chosen); ++number) chosen = fill("{}-{}", {wanted, std::to_string(number)});
    std::error_code error;
    fs::create_directories(chosen, error);  // whoever writes there will say what is wrong
    notes.set(key_of(chosen), Json::object({{"design", design_}, {"name", name_}}));
  });
  return chosen.empty() ? wanted : chosen;
}

std::string DesignFiles::path(const std::string& wanted) const {
  const Json notes = read_json_file(notes_path(context_)).value_or(Json::object());
  fs::path chosen = wanted;
  for (int number = 2; owner(notes[key_of(chosen)]) == Owner::another; ++number)
    chosen.replace_filename(fs::path(wanted).stem().concat("-" + std::to_string(number)) +=
                            fs::path(wanted).extension());
  return path_text(chosen);
}

void DesignFiles::clear(const std::vector<fs::path>& earlier) {
  const Json notes = read_json_file(notes_path(context_)).value_or(Json::object());
  std::vector<std::pair<fs::path, const Json*>> own;
  for (const fs::path& path : earlier) {
    if (entry_kind(path) != EntryKind::file) continue;
    const Json& note = notes[key_of(path)];
    if (is_in_the_way(path, note))
      refuse("file_of_another_design",
             fill("{} is a file of another design, '{}'.", {path_text(path), note["name"].as_text()}),
             "Give each design an outputDir of its own.");
    if (note.is_null() || owner(note) != Owner::another) own.emplace_back(path, &note);
  }
  for (const auto& [path, note] : own) {
    std::error_code error;
    if (is_as_written(path, *note)) {
      error = remove_entry(path);
    } else {
      const fs::path copy = free_path(path_text(path) + ".bak");
      error = rename_entry(path, copy);
      if (!error) copies_.push_back(path_text(copy));
    }
    if (error) throw Refusal{write_failed(path_text(path), problem_text(error))};
  }
}

void DesignFiles::write(const std::string& path, std::string_view text) {
  clear({path});
  if (const std::string problem = write_file(path, text); !problem.empty()) throw Refusal{write_failed(path, problem)};
  note(path);
}

void DesignFiles::note(const Json& path) const {
  if (!path.is_text()) return;
  const FileText file = read_file(path.as_text());
  if (!file) return;
  change_notes(context_, [&](Json& notes) {
    notes.set(key_of(path.as_text()),
              Json::object({{"design", design_}, {"name", name_}, {"content", sha256_hex(file.text)}}));
  });
}

void DesignFiles::tell(Json& reply) const {
  if (copies_.empty()) return;
  reply.set("keptCopies", copies_);
  if (Json notes = reply["notes"]; notes.is_array()) {
    notes.push_back("What somebody had written into the earlier files isn't in the new ones, only in these copies: " +
                    join(copies_, ", "));
    reply.set("notes", notes);
  }
}
