/*
 * Builds one list of Fusion's processes from the desktop agent's answer and two look-ups by the
 * host, without duplicates, and stamps it with the time of the look. Callers keep that list and
 * hand it back to wait for the end or to force it. Both then take a fresh look and narrow it to
 * the kept list, so a Fusion that was started later is left alone. Ending goes through the agent
 * first and through the host for whatever is left.
 */
#include "core/lifecycle/fusion_processes.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr std::array<const char*, 6> kFusionPrograms = {
    "Fusion360.exe", "FusionLauncher.exe", "Fusion.exe", "FusionService.exe", "FusionCEF.exe", "Fusion360Helper.exe"};
/// Another maker's program has this name too.
constexpr std::string_view kSharedName = "Fusion.exe";
/// Where the system tells when a process has started only roughly.
constexpr std::chrono::milliseconds kClockError{200};

/// Fusion's processes as the agent lists them; none when it gives no list.
std::vector<std::uint32_t> pids_from_agent(HandlerContext& context) {
  const Json answer =
      kelo_post("process_list", Json::object({{"name", "Fusion"}}), context.caller(), 10).value_or_null();
  std::vector<std::uint32_t> pids;
  for (const Json& listed : answer["processes"].items()) {
    const std::string& name = listed["name"].as_text();
    // A negative id becomes 0, which the check below drops, instead of wrapping round to a large
    // unsigned number.
    const auto pid = static_cast<std::uint32_t>(std::max<std::int64_t>(listed["pid"].as_int(), 0));
    const bool is_fusion =
        std::ranges::any_of(kFusionPrograms, [&](const char* each) { return ascii_iequals(each, name); });
    // The host is asked about the maker only for the shared name; the other names are enough by
    // themselves.
    if (pid != 0 && is_fusion && (!ascii_iequals(name, kSharedName) || context.host().is_autodesks(pid)))
      pids.push_back(pid);
  }
  return pids;
}

}  // namespace

FusionProcesses fusion_processes(HandlerContext& context) {
  FusionProcesses processes{pids_from_agent(context), {}};
  const auto add = [&](const std::vector<std::uint32_t>& pids) {
    for (const std::uint32_t pid : pids)
      if (std::ranges::count(processes.pids, pid) == 0) processes.pids.push_back(pid);
  };
  // The agent's list alone doesn't show that Fusion has ended.
  add(context.host().fusion_pids());
  for (const char* program : kFusionPrograms) add(context.host().autodesk_pids(program));
  // Taken after the lists are complete, so whatever is in them had started by then. still_running
  // relies on this to tell a reused id.
  processes.seen_at = std::filesystem::file_time_type::clock::now();
  return processes;
}

bool fusion_still_running(HandlerContext& context) { return !fusion_processes(context).pids.empty(); }

std::vector<std::uint32_t> still_running(HandlerContext& context, const FusionProcesses& processes) {
  std::vector<std::uint32_t> running = fusion_processes(context).pids;
  std::erase_if(running, [&](std::uint32_t pid) {
    const auto started = context.host().started_at(pid);  // a later process may have got the id
    // With seen_at at 12:00:00.0, a start at 12:00:00.1 still counts as the same process, and one
    // at 12:00:00.3 as a later one. A process whose start time is unknown stays in the list.
    return std::ranges::count(processes.pids, pid) == 0 || (started && *started > processes.seen_at + kClockError);
  });
  return running;
}

bool wait_for_end(HandlerContext& context, const FusionProcesses& processes, double seconds) {
  const double deadline = now_secs() + seconds;
  while (!still_running(context, processes).empty()) {
    // Looked at only after something was found running: even with 0 seconds there is one look, and
    // an end during the last sleep still gives true.
    if (now_secs() >= deadline) return false;
    sleep_secs(0.5);
  }
  return true;
}

void see_fusion_end(HandlerContext& context, const FusionProcesses& processes) {
  if (!wait_for_end(context, processes, 60)) end_processes(context, processes);
}

int end_processes(HandlerContext& context, const FusionProcesses& processes) {
  int ended = 0;
  for (const std::uint32_t pid : still_running(context, processes)) {
    const Json args = Json::object({{"pid", pid}, {"tree", true}, {"reason", "close Fusion: end a process of it"}});
    if (kelo_do("process_kill", args, context.caller(), 15)) ++ended;
  }
  // Looks again, so that the host gets only what outlived the agent's attempt.
  for (const std::uint32_t pid : still_running(context, processes)) ended += context.host().end_tree(pid) ? 1 : 0;
  sleep_secs(1);
  context.program().lifecycle->ended_fusion_at = now_secs();
  context.forget_fusion_pids();
  return ended;
}
