// The files that the program writes about a design, and whose they are. Designs share names, and people write into the
// files that they get: so each file is noted with its design and its content, in "design-files.json" among the
// settings.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Runs the step of a verb that writes those files of the caller's, and knows nothing of what is there: Fusion removes
/// or replaces it. What somebody has changed in them, or has put there, goes to a copy beside it, "NAME.bak", which the
/// step's answer then tells as `keptCopies`. A file that the step doesn't write stays. A path that isn't absolute is
/// Fusion's to find.
Json keeping_changes(HandlerContext& context, const std::vector<std::string>& paths,
                     const std::function<Json()>& write);
/// The same for what the program writes itself. Answers a success, or "write_failed".
Json write_keeping_changes(HandlerContext& context, const std::string& path, std::string_view bytes);
/// Adds the `keptCopies` that a step has answered to those of its verb.
void add_copies(const Json& step, Json& reply);

/// A design that was opened from a file is known by that file's path until it is saved to the cloud, and by its place
/// there from then on. Both are the same design to all `DesignFiles`.
void note_saved_as(HandlerContext& context, const std::string& design, const std::string& saved);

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
  std::string path(const std::string& wanted);

  /// Clears what an earlier run has written. What the user has changed since, or has written himself, and what is
  /// another design's goes to a copy beside it, "NAME.bak".
  void clear(const std::vector<std::filesystem::path>& earlier);

  /// Writes the file after clearing its place. Throws Refusal when it doesn't reach the disk.
  void write(const std::string& path, std::string_view text);
  /// Lets a step write the file that doesn't know what is there, such as a command of Fusion's: as `keeping_changes`,
  /// and another design's file is kept, too.
  Json let_write(const std::string& path, const std::function<Json()>& step);
  /// Notes a file that somebody else has written for this verb, such as Fusion. Nothing for what is no path.
  void note(const Json& path);

  /// Where those copies are, as `keptCopies` of an answer, when there are any. Where the answer has `notes` for who
  /// orders, they say that the new files lack those changes.
  void tell(Json& reply) const;

 private:
  /// Whether this design has written it.
  bool is_own(const Json& note) const;
  bool is_others(const Json& note) const { return note["design"].is_text() && !is_own(note); }
  const std::string& latest_key(const std::string& design) const;
  /// `wanted`, with a number behind it where the notes have another design's files in there.
  std::string free_folder(const std::string& wanted, const Json& notes) const;
  /// All that is noted, by path, with what this verb has written so far.
  Json read_notes() const;

  HandlerContext& context_;
  const Json saved_as_;  // by the path of the file that a design was opened from
  const std::string design_, document_id_;
  Json written_ = Json::object();  // notes that go into the record at the end, in one go
  Json copies_ = Json::array();
};
