// The processes of a machine without Windows, among which the simulated Fusion's run.

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <sstream>

#include "core/base/text.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "os-win/process_system.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kCommLength = 15;  // the kernel keeps no more of a process's name

struct Status {
  std::uint32_t parent = 0;
  std::uint64_t cpu_ticks = 0;
  std::uint64_t started_at_tick = 0;  // since the machine started
};

std::string read_of(std::uint32_t pid, const char* file) {
  return read_file(fs::path("/proc") / std::to_string(pid) / file).text;
}

/// Nothing for a process that has ended and only waits to be reaped.
std::optional<Status> status_of(std::uint32_t pid) {
  const std::string stat = read_of(pid, "stat");
  const std::size_t name_end = stat.rfind(')');
  if (name_end == std::string::npos) return std::nullopt;
  std::istringstream rest(stat.substr(name_end + 1));  // from the third field on, by the numbers of proc(5)
  std::string state, skipped;
  std::uint32_t parent = 0;
  rest >> state >> parent;
  for (int field = 5; field < 14; ++field) rest >> skipped;
  std::uint64_t user = 0, system = 0, started = 0;
  rest >> user >> system;
  for (int field = 16; field < 22; ++field) rest >> skipped;
  rest >> started;
  if (state == "Z" || state == "X") return std::nullopt;
  return Status{parent, user + system, started};
}

template <typename Test>
std::vector<std::uint32_t> processes_where(const Test& fits) {
  std::vector<std::uint32_t> pids;
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator("/proc", error)) {
    const auto pid = static_cast<std::uint32_t>(std::atoi(entry.path().filename().c_str()));
    if (pid != 0 && fits(pid)) pids.push_back(pid);
  }
  return pids;
}

/// Several simulated desktops may run on one machine; a process belongs to the
/// one whose local application data it was started with.
bool belongs_to_this_desktop(std::uint32_t pid) {
  const std::string variables = '\0' + read_of(pid, "environ");
  if (variables.size() == 1) return false;  // it is just starting or ending, and may be anybody's
  const std::string ours = environment("LOCALAPPDATA");
  const std::size_t at = variables.find(std::string("\0LOCALAPPDATA=", 14));
  return at == std::string::npos ? ours.empty() : variables.compare(at + 14, ours.size() + 1, ours + '\0') == 0;
}

/// The path of the program that runs, or of the script that plays it.
std::string program_of(std::uint32_t pid) {
  for (const std::string& argument : split(read_of(pid, "cmdline"), std::string_view("\0", 1)))
    if (lower(argument).ends_with(".exe")) return argument;
  return {};
}

class LinuxProcesses : public ProcessSystem {
 public:
  std::vector<std::uint32_t> named(const std::vector<std::string>& names) override {
    return processes_where([&](std::uint32_t pid) {
      const std::string comm(trim(read_of(pid, "comm")));
      const auto matches = [&](std::string_view name) { return ascii_iequals(name.substr(0, kCommLength), comm); };
      return std::ranges::any_of(names, matches) && belongs_to_this_desktop(pid) && status_of(pid);
    });
  }

  std::vector<std::uint32_t> children_of(std::uint32_t parent) override {
    return processes_where([&](std::uint32_t pid) { return status_of(pid).value_or(Status()).parent == parent; });
  }

  std::optional<ProcessFacts> facts(std::uint32_t pid) override {
    const std::optional<Status> status = status_of(pid);
    if (!status) return std::nullopt;
    const auto ticks_per_second = static_cast<std::uint64_t>(::sysconf(_SC_CLK_TCK));
    const double running = std::atof(read_file("/proc/uptime").text.c_str());  // the machine, in seconds
    const std::chrono::duration<double> ago(running - static_cast<double>(status->started_at_tick) / ticks_per_second);
    return ProcessFacts{
        program_of(pid), status->cpu_ticks * (10'000'000 / ticks_per_second),
        fs::file_time_type::clock::now() - std::chrono::duration_cast<fs::file_time_type::duration>(ago)};
  }

  bool end(std::uint32_t pid) override { return end_process(pid); }
};

}  // namespace

std::unique_ptr<ProcessSystem> process_system_new() { return std::make_unique<LinuxProcesses>(); }
