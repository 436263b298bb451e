// Ending Fusion by force: the last resort when it can't be closed. Also what
// stop, kill and the gates share: Fusion's processes, and closing documents
// without losing anybody's work.
//
// Whoever ends Fusion looks at its processes first and ends those alone: meanwhile
// the user may have started it again, and a second Fusion may hold his work.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct FusionProcesses {
  std::vector<std::uint32_t> pids;
  std::filesystem::file_time_type seen_at;
};

/// As the desktop agent and the system see them now, those of its helpers too.
FusionProcesses fusion_processes(HandlerContext& context);
bool fusion_still_running(HandlerContext& context);
/// Those that haven't ended.
std::vector<std::uint32_t> still_running(HandlerContext& context, const FusionProcesses& processes);
/// False when the time ran out first.
bool wait_for_end(HandlerContext& context, const FusionProcesses& processes, double seconds);
/// For a Fusion whose windows have closed: it has nothing left to save, but may
/// hang at its very end, and is killed then.
void see_fusion_end(HandlerContext& context, const FusionProcesses& processes);
/// Ends them at once, with all that is unsaved in them; how many there were.
int end_processes(HandlerContext& context, const FusionProcesses& processes);

struct CleanClose {
  std::vector<std::string> closed;
  std::vector<std::string> errors;  // "NAME: why it stayed open"
  std::size_t count = 0;            // documents that were open
};

/// Closes every document whose closing loses nothing but the program's own
/// scratch. One with the user's unsaved changes stays open.
CleanClose close_documents_cleanly(HandlerContext& context);

/// `errorCode` of a refusal to end a Fusion whose unsaved work can't be copied.
inline constexpr const char* kNotCopied = "changes_not_copied";

/// Closes the documents without work, copies the others, then ends the processes. A Fusion that answers is left alone
/// when its work can't be copied; for one that doesn't, the answer tells what has been lost (at_stake.h).
Json kill_fusion(HandlerContext& context, const FusionProcesses& processes, bool skip_clean_close = false);
/// Before that, where a caller has asked for it: behind a dialog, whoever's it is, Fusion copies nothing. One that
/// won't close is why it has to be ended.
void free_from_dialogs(HandlerContext& context);
/// Answers fusion_kill. Arguments: skipCleanClose.
Json handle_kill(const Json& args, HandlerContext& context);
