// The board that an import of EAGLE files has brought up. Others may open boards meanwhile, and the user goes where he
// likes: so it is told by its parts, and not by being in front.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "core/base/json.h"

class HandlerContext;

struct ImportedBoard {
  Json document;      // its row in the add-in's list
  Json::Array parts;  // as Fusion tells them
};

class ImportedBoardSearch {
 public:
  /// `documents_before` were open before the import.
  ImportedBoardSearch(Json::Array documents_before, const std::string& board_file);

  /// A new board with the parts of the file, and with no others. Nothing while there is none.
  std::optional<ImportedBoard> look(HandlerContext& context);

  /// The one new board that has stayed empty; nothing without one.
  std::optional<ImportedBoard> empty_board() const;

 private:
  Json::Array others_;  // what was open before, and boards that others have opened since
  Json::Array empty_;
  std::optional<std::set<std::string>> parts_;  // of the file: designator and footprint; nothing when it isn't readable
};
