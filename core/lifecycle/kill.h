// Ending Fusion by force: the last resort when it can't be closed. Also what
// stop, kill and the gates share: Fusion's processes, and closing documents
// without losing anybody's work.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// As the desktop agent and the system see them now, those of its helpers too.
std::vector<std::uint32_t> fusion_pids_now(HandlerContext& context);
bool fusion_still_running(HandlerContext& context);
/// Waits until Fusion's processes have ended; false when the time ran out first.
bool wait_for_fusion_to_end(HandlerContext& context, double seconds);
/// For a Fusion whose windows have closed: it has nothing left to save, but may
/// hang at its very end, and is killed then.
void see_fusion_end(HandlerContext& context);

struct CleanClose {
  std::vector<std::string> closed;
  std::vector<std::string> errors;  // "NAME: why it stayed open"
  std::size_t count = 0;            // documents that were open
};

/// Closes every document whose closing loses nothing but the program's own
/// scratch. One with the user's unsaved changes stays open.
CleanClose close_documents_cleanly(HandlerContext& context);

/// Answers fusion_kill. Arguments: skipCleanClose.
Json handle_kill(const Json& args, HandlerContext& context);
