// Fusion's import of an EAGLE schematic with its board into one new design. Autodesk
// offers no interface for it, so the program fires Fusion's own command and fills in the
// two Open dialogs that it shows, in the background. That takes minutes: the verb answers
// at once, and has itself called again for the work (core/records/import_runs.h).
#pragma once

#include <cstdint>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Absolute paths with "/" between folders.
struct EagleFiles {
  std::string schematic, board;
};

/// The verb. With `wait` true it does the work before it answers.
Json handle_new_electronics_from_eagle(const Json& args, HandlerContext& context);

/// The work itself; `args` as the verb got them.
Json import_eagle_files(const EagleFiles& files, const Json& args, HandlerContext& context);

/// Parts in the board's file; 0 when it can't be read.
std::int64_t count_board_parts(const std::string& board);

/// Whether the agent, by its answer to "status", fills in dialogs without asking the user.
bool shell_auto_approved(const Json& agent_status);
/// Its settings for that.
Json shell_permission(const Json& agent_status);
