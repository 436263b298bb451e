#include "bridge/common/library_edit.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <system_error>

#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/paths.h"
#include "eda-checks/engine.h"
#include "lbr/describe_library.h"
#include "lbr/error.h"
#include "lbr/new_library.h"
#include "lbr/preflight.h"
#include "lbr/xml.h"

namespace {

constexpr const char* kWrittenHint =
    "Written and preflighted. A Fusion library is opened with fusion_open_lbr (or fusion_show_footprint / "
    "fusion_show_symbol to see one item); a library already open in Fusion does not see the change until it is "
    "reopened.";

Json path_required(const LibraryOptions& options) {
  return failure("bad_args", fill("{} is required", {options.path_name}));
}

/// With the system's words when the file is there, such as that another program holds it.
Json library_unreadable(const std::string& path, const std::string& problem) {
  std::error_code error;
  const std::string why = std::filesystem::exists(path, error) ? ": " + problem : "";
  return failure("library_unreadable", fill("cannot read {}{}", {path, why}), {}, {{"libraryPath", path}});
}

Json edit_reply(const LibraryEdit& edit, const std::string& path, std::string_view more_hint) {
  if (Json failed = edit_failure(edit, path); !failed.is_null()) return failed;
  if (edit.end == LibraryEdit::End::dry_run)
    return success({{"mutated", false}, {"data", edit.data}, {"libraryPath", path}});
  return success({{"mutated", true},
                  {"data", edit.data},
                  {"libraryPath", path},
                  {"backup", edit.backup},
                  {"shell", kShell},
                  {"_hint", fill("{}{}", {kWrittenHint, more_hint})}});
}

/// The texts that edits have written since the program began, by their hashes. Once the next edit has changed such a
/// text, it was only a step, and its backup can go.
class EditedLibraries {
 public:
  void note_edit(const std::string& old, const std::string& text) {
    const std::lock_guard lock(mutex_);
    if (const auto before = is_step_.find(siphash13(old)); before != is_step_.end()) before->second = true;
    is_step_[siphash13(text)] = false;
  }
  bool is_step(const std::string& text) {
    const std::lock_guard lock(mutex_);
    const auto found = is_step_.find(siphash13(text));
    return found != is_step_.end() && found->second;
  }

 private:
  std::mutex mutex_;
  std::map<std::uint64_t, bool> is_step_;
};
EditedLibraries edited_libraries;

/// Makes room for the next backup: what may be somebody's work in the earlier one stays, under a name of its own. Empty
/// on success, else what went wrong.
std::string clear_backup(const std::string& backup, const std::string& next) {
  const FileText earlier = read_file(backup);
  if (!earlier || earlier.text == next || edited_libraries.is_step(earlier.text)) return {};
  return problem_text(rename_entry(backup, free_path(backup)));
}

std::string write_library(const std::string& path, const std::string& text, const FileText& old) {
  std::string problem;
  if (old) {
    const std::string backup = path + ".bak";
    problem = clear_backup(backup, old.text);
    if (problem.empty()) problem = write_file_and_backup(path, text, backup, old.text);
  } else {
    problem = write_file(path, text);
  }
  if (problem.empty()) edited_libraries.note_edit(old.text, text);
  return problem;
}

LibraryEdit edit_as_read(const std::string& path, bool may_create, bool dry_run,
                         const std::function<Json(LibraryDraft&)>& change) {
  using End = LibraryEdit::End;
  const FileText old = read_text_file(path);
  const bool is_new = old.status == ReadStatus::missing;
  if (!old && !(is_new && may_create)) return {End::unreadable, old.problem, {}, {}, {}};

  LibraryEdit edit;
  std::string text;
  try {
    LibraryDraft draft{path, lbr::lbr_parse(is_new ? lbr::lbr_new_library_xml(lbr::kNewLibraryDescription) : old.text),
                       is_new};
    if (lbr::lbr_find_all_deep(draft.root, "library").size() > 1)
      throw lbr::LbrError::refused("this file holds several libraries, as boards and schematics do: pass a .lbr file");
    edit.data = change(draft);
    text = lbr::lbr_to_xml(draft.root);
  } catch (const lbr::LbrError& error) {
    return {End::refused, error.what(), {}, {}, {}};
  }

  edit.preflight = lbr::lbr_preflight_summary(lbr::lbr_preflight_text(text));
  edit.end = !edit.preflight.empty() ? End::not_clean : dry_run ? End::dry_run : End::written;
  if (edit.end != End::written) return edit;

  if (!is_new) edit.backup = path + ".bak";
  edit.problem = write_library(path, text, old);
  if (!edit.problem.empty()) edit.end = End::not_written;
  return edit;
}

}  // namespace

FileText read_text_file(const std::string& path) {
  FileText file = read_file(path);
  if (file && !is_utf8(file.text)) return {ReadStatus::unreadable, {}, "stream did not contain valid UTF-8"};
  return file;
}

lbr::LbrElement read_library_tree(const std::string& path) {
  try {
    return lbr::lbr_parse(to_utf8(read_file(path).text));
  } catch (const lbr::LbrError&) {
    return {};
  }
}

lbr::LbrListing list_library_file(const std::string& path) {
  try {
    return lbr::lbr_list_library(read_file(path).text);
  } catch (const lbr::LbrError&) {
    return {};
  }
}

Json lint_library_text(const std::string& text, const Json& names) {
  return eda::engine_run(
      "lint_library",
      Json::object({{"library", lbr::lbr_describe_library(text)}, {"args", Json::object({{"names", names}})}}), {});
}

Json under_missing_name(Json args, std::string_view word, std::initializer_list<std::string_view> names) {
  if (args[word].is_null()) return args;
  const auto* missing = std::ranges::find_if(names, [&](std::string_view name) { return args[name].is_null(); });
  if (missing == names.end())
    ignore_argument(word, args[word]);
  else
    args.set(*missing, Json(args[word]));
  return args;
}

std::string component_arg(const Json& args) { return required_text_arg(args, {"symbolName", "name"}); }

LibraryEdit edit_library_file(const std::string& path, bool may_create, bool dry_run,
                              const std::function<Json(LibraryDraft&)>& change) {
  const FileLock lock(path);
  LibraryEdit edit;
  (void)with_latest_file([&] {  // the lock keeps verbs apart, and not the user's own editor
    edit = edit_as_read(path, may_create, dry_run, change);
    return edit.problem;
  });
  return edit;
}

Json edit_failure(const LibraryEdit& edit, const std::string& path) {
  using End = LibraryEdit::End;
  switch (edit.end) {
    case End::unreadable: return library_unreadable(path, edit.problem);
    case End::refused: return failure("edit_refused", edit.problem);
    case End::not_clean:
      return failure("lbr_preflight_failed", "the library would not open cleanly in Fusion; nothing was written", {},
                     {{"preflight", edit.preflight}, {"summary", edit.data}});
    case End::not_written: return failure("write_failed", edit.problem);
    case End::dry_run:
    case End::written: break;
  }
  return {};
}

Json edit_library(const Json& args, const LibraryOptions& options, const std::function<LibraryChange>& change) {
  const std::optional<std::string> given = arg_str(args, options.path_key);
  if (!given) return path_required(options);
  const std::string path = replace_all(*given, "\\", "/");
  return edit_reply(edit_library_file(path, options.may_create, flag_arg(args, "dryRun"),
                                      [&](LibraryDraft& library) { return change(library, args); }),
                    path, options.may_create ? "" : kPlacedPartsHint);
}

Json create_in_library(const Json& args, const std::function<LibraryChange>& change) {
  return edit_library(args, {.may_create = true}, [&](LibraryDraft& library, const Json& request) {
    Json data = change(library, request);
    data.set("libraryState", library.state());
    return data;
  });
}

Json read_library(const std::string& path, const Json& args, const std::function<LibraryReader>& reader) {
  const FileText file = read_text_file(path);
  return file ? reader({path, file.text}, args) : library_unreadable(path, file.problem);
}

Json read_library_verb(const Json& args, const std::function<LibraryReader>& reader) {
  const std::optional<std::string> path = arg_str(args, "libraryPath");
  return path ? read_library(replace_all(*path, "\\", "/"), args, reader) : path_required({});
}
