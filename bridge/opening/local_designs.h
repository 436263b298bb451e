// Having Fusion open a schematic or board that lies on this disk, as a new local
// design. It goes through a text command, so no dialog is involved.
#pragma once

#include <string>

#include "core/base/json.h"
#include "core/desktop/document_closing.h"

class HandlerContext;

struct LocalDesign {
  bool opened = false;       // it is there, as far as `confirm` asked
  bool accepted = false;     // Fusion took the command
  bool has_changes = false;  // a document of that file has changes that it lacks: that one is in front instead
  std::string file_stem;     // what Fusion calls it after: a path with blanks is opened through a copy without
  std::string document;      // its name as Fusion has it; empty when nobody looked or found it
  std::string error;         // what the add-in said when it refused the command
};

enum class Confirm {
  when_refused,  // Fusion's word counts; one that refuses may have opened the file all the same
  always,
};

/// Looks at most `polls` times, every 3 seconds, for the design.
LocalDesign open_local_design(HandlerContext& context, const std::string& path, Confirm confirm, int polls,
                              Whose whose = Whose::scratch);

/// Shows the whole of the document in front.
void fit_window(HandlerContext& context);
