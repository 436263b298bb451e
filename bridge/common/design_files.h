// The files that the program writes about a design, and whose they are. Designs share names, and people write into the
// files that they get: so each file is noted with its content and its design, in "design-files.json" among the
// settings. A file that may not be replaced goes to a copy beside it, "NAME.bak", and answers list those copies as
// `keptCopies`.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Runs a step that writes these files, and knows nothing of what is there: Fusion removes or replaces it. What
/// somebody has changed in them, or has put there, is kept in copies. A file that the step doesn't write stays. A path
/// that isn't absolute is Fusion's to find.
Json keeping_changes(HandlerContext& context, const std::vector<std::string>& paths, const std::function<Json()>& step);
/// The same for what the program writes itself. Answers a success, or "write_failed".
Json write_keeping_changes(HandlerContext& context, const std::string& path, std::string_view bytes);
/// Adds the `keptCopies` that a step has answered to those of its verb.
void add_copies(const Json& step, Json& reply);

/// A design that was opened from a file is known by that file's path until it is saved to the cloud, and by its place
/// there from then on. Both are the same design to all `DesignFiles`.
void note_saved_as(HandlerContext& context, const std::string& design, const std::string& saved);
/// What such a design is known by now.
std::string latest_design(const HandlerContext& context, const std::string& design);

/// The files of one design. Those of others are kept in copies as well.
class DesignFiles {
 public:
  /// `answer` says of which design it is: the board module's, or that of "asked_design".
  DesignFiles(HandlerContext& context, const Json& answer);
  ~DesignFiles();
  DesignFiles(const DesignFiles&) = delete;
  DesignFiles& operator=(const DesignFiles&) = delete;

  /// The caller's `outputDir`; else `folder` below the system's temporary one, with a number behind it where another
  /// design's files are in there. Absolute, with "/" between folders.
  std::string folder(const Json& args, const std::string& folder);
  /// `wanted`, with a number behind its stem where a file of another design is.
  std::string path(const std::string& wanted) const;

  /// The names of the files there that are another design's.
  std::vector<std::string> others_in(const std::string& folder) const;

  /// Takes these files away: what an earlier run has written goes, anything else to a copy.
  void clear(const std::vector<std::filesystem::path>& earlier);
  /// Takes the file away if it is another design's.
  void clear_others(const std::string& path);
  /// Writes the file after clearing its place. Throws Refusal when it doesn't reach the disk.
  void write(const std::string& path, std::string_view text);
  /// Adds the copies that `clear` and `write` have made to the answer. Where it has `notes` for who orders, they say
  /// that the new files lack what was changed.
  void tell(Json& reply) const;

  /// `keeping_changes` for a step that writes files of this design. Its answer tells of the copies.
  Json let_write(const std::vector<std::string>& paths, const std::function<Json()>& step);

 private:
  /// Whether an earlier answer's `design` is this one.
  bool is_of(const std::string& design) const;
  /// Whether a file with this note is this design's, and whether it is another's; it may be nobody's.
  bool is_own(const Json& note) const { return is_of(note["design"].as_text()); }
  bool is_others(const Json& note) const { return note["design"].is_text() && !is_own(note); }
  std::string free_folder(const std::string& wanted, const Json& notes) const;

  HandlerContext& context_;
  const Json saved_as_;  // see note_saved_as
  const std::string design_, document_id_;
  Json written_ = Json::object();  // notes on what `write` has written, which are stored at the end, in one go
  Json copies_ = Json::array();
};
