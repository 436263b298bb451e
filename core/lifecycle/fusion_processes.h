// Fusion's processes: which run, whether they have ended, and ending them.
//
// Whoever ends Fusion looks at its processes first and ends those alone: meanwhile
// the user may have started it again, and a second Fusion may hold his work.
#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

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
