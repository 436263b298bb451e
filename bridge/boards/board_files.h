// What the verbs that write boards as files have in common: their arguments, the
// file, and the way into Fusion. The steps throw Refusal.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct LibraryFile {
  std::string path;  // with "/" between folders
  std::string text;
};
/// The library at `libraryPath`.
LibraryFile library_path_check(const Json& args);
// A library has two names, on purpose: the parts of boards that were built before go by the first one.
/// Inside a board that is built: its file's, up to the first point.
std::string library_name_from_path(std::string_view path);
/// In test projects and showcases, where it is called as Fusion calls the opened file: up to the last point, or
/// nothing.
std::string project_library_name(std::string_view path);

/// `layers`: 2, 4, 6 or 8 copper layers; 2 when the argument is missing.
long long copper_layers_arg(const Json& args);
/// EAGLE's text for the stack of so many.
std::string layer_setup_arg(const Json& args);

/// `pcbPath` with "/" between folders, when it is the path of a board; else nothing.
std::string board_path_arg(const Json& args);
/// Answers where the board is that was there before, if there was another.
std::optional<std::string> write_board_file(const std::string& path, std::string_view text);

/// "1 = GND; 2 = VCC", or a list of these: pad "1" and net "GND", and so on. What has no such sign is ignored and told.
std::vector<std::pair<std::string, std::string>> pad_entries(const Json& args, std::string_view key);

struct OpenedBoard {
  std::string document;  // its name in Fusion
  Json id;               // its documentId
  Json state;            // what routing_state says of it
  Json earlier_copies;   // [{documentId, name}]: what was opened from that file before, and has changes
  Json warnings;         // of corrections that were saved to the cloud, and that this board lacks

  /// Into an answer with its `_hint`: which document it is, and which earlier copies are still there.
  void tell(Json& reply) const;
};
/// Opens a written board in Fusion as a new local design, in place of an earlier one from that file, and reads it back.
/// A refusal because Fusion failed tells of the `backup` too. `written` is the whole text of a board that was made
/// anew: refused, too, when somebody has written another one to that file meanwhile.
OpenedBoard open_and_read_back(HandlerContext& context, const std::string& board_path, const Json& backup,
                               std::string_view written = {});

struct PartOnBoard {
  std::int64_t pads = 0;
  bool has_body = false;
};
/// What Fusion has of the part with that name, in any letter case.
PartOnBoard part_on_board(const OpenedBoard& board, std::string_view name);
