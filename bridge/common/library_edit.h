// What all verbs that read or edit a .lbr file share.
//
// An edit holds the file's lock from reading to writing, so parallel edits all
// land. Nothing is written before the whole new library has passed the preflight,
// and the old one stays beside it as "NAME.bak". The next edit replaces that one, unless
// somebody may miss it: then it becomes "NAME-2.bak".
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "core/context.h"
#include "core/system/files.h"
#include "lbr/element.h"
#include "lbr/listing.h"

/// The file as UTF-8 text; one with other bytes is unreadable.
FileText read_text_file(const std::string& path);
/// The library's tree; an empty element when the file is missing or no XML.
lbr::LbrElement read_library_tree(const std::string& path);
/// Empty for a file that can't be read as a library.
lbr::LbrListing list_library_file(const std::string& path);

/// What the check engine finds wrong in a library's text, or in what `names` lists of it. Throws LbrError when it can't
/// be read.
Json lint_library_text(const std::string& text, const Json& names);

/// The component that a verb is about: "symbolName", else "name".
std::string component_arg(const Json& args);

/// The arguments with what stands under `word` put under the first of these names that isn't given: a listed thing may
/// be either of the two that a verb needs.
Json under_missing_name(Json args, std::string_view word, std::initializer_list<std::string_view> names);

/// A library while a verb edits it.
struct LibraryDraft {
  std::string path;
  lbr::LbrElement root;
  bool is_new = false;  // there is no file yet

  const char* state() const { return is_new ? "created" : "opened"; }
};

/// Changes the draft and answers what it did, the verb's `data`. Throws
/// lbr::LbrError when it can't be done; nothing is written then.
using LibraryChange = Json(LibraryDraft& library, const Json& args);

struct LibraryEdit {
  enum class End { unreadable, refused, not_clean, not_written, dry_run, written };

  End end = End::unreadable;
  std::string problem;                 // why it ended early
  std::vector<std::string> preflight;  // the failing checks, when the new library isn't clean
  Json data;                           // what the change answered
  Json backup;                         // the old library's path, or null when there was none
};

/// Reads, edits, checks and writes the library at `path`.
LibraryEdit edit_library_file(const std::string& path, bool may_create, bool dry_run,
                              const std::function<Json(LibraryDraft&)>& change);
/// The answer to an edit that failed; null for one that was written, or was a dry run.
Json edit_failure(const LibraryEdit& edit, const std::string& path);

/// Behind the hint of who may have corrected a part that a design has already.
inline constexpr std::string_view kPlacedPartsHint =
    " Parts that were placed before stay as they were, also in an order, since a design keeps its own copy of each "
    "library: give them values and order numbers with fusion_sheet_params; for other pads or pins, copy the .lbr file "
    "under a new name and take the part from that one with fusion_sch_swap_part.";

struct LibraryOptions {
  bool may_create = false;  // a missing file is a new library
  std::string_view path_key = "libraryPath";
  std::string_view path_name = "libraryPath";  // as the error calls it
};

/// The whole verb around a change, from the path in `args` to the reply.
Json edit_library(const Json& args, const LibraryOptions& options, const std::function<LibraryChange>& change);

/// A row's handler for a change to an existing library.
template <LibraryChange change>
Json edits(const Json& args, HandlerContext&) {
  return edit_library(args, {}, change);
}

/// The same for changes that also begin new libraries; `data` says which it was, under "libraryState".
Json create_in_library(const Json& args, const std::function<LibraryChange>& change);
template <LibraryChange change>
Json creates(const Json& args, HandlerContext&) {
  return create_in_library(args, change);
}

struct LibraryText {
  std::string path;
  std::string text;
};
using LibraryReader = Json(const LibraryText& library, const Json& args);

/// Hands the library at `path` to `reader`, which makes the reply.
Json read_library(const std::string& path, const Json& args, const std::function<LibraryReader>& reader);

/// A row's handler for a verb that reads the library at "libraryPath".
Json read_library_verb(const Json& args, const std::function<LibraryReader>& reader);
template <LibraryReader reader>
Json reads(const Json& args, HandlerContext&) {
  return read_library_verb(args, reader);
}
