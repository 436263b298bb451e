// The processes of a test under Wine: those that its Linux side has started for it.

#include <algorithm>
#include <chrono>

#include "core/base/text.h"
#include "os-win/process_system.h"
#include "tests/wine/linux_side.h"

namespace {

// Each call asks the Linux side anew over its own connection, so two calls can give different
// lists.
Json::Array all_processes() {
  const LinuxSide answer(Json::object({{"do", "processes"}}));
  return parse_json(answer.read_until('\0')).value_or(Json()).items();
}

template <typename Test>
std::vector<std::uint32_t> processes_where(const Test& fits) {
  std::vector<std::uint32_t> pids;
  for (const Json& process : all_processes())
    if (fits(process)) pids.push_back(static_cast<std::uint32_t>(process["pid"].as_int()));
  return pids;
}

class SimulatedProcesses : public ProcessSystem {
 public:
  // The slash makes the whole file name count, whatever the case of its letters: "tool" fits
  // /opt/bin/Tool, but not /opt/bin/mytool.
  std::vector<std::uint32_t> named(const std::vector<std::string>& names) override {
    return processes_where([&](const Json& process) {
      const std::string program = lower(process["program"].as_text());
      return std::ranges::any_of(names, [&](const std::string& name) { return program.ends_with("/" + lower(name)); });
    });
  }

  // Direct children only; theirs are not followed.
  std::vector<std::uint32_t> children_of(std::uint32_t pid) override {
    return processes_where([&](const Json& process) { return process["parent"].as_int() == pid; });
  }

  std::optional<ProcessFacts> facts(std::uint32_t pid) override {
    using namespace std::chrono;
    for (const Json& process : all_processes()) {
      if (process["pid"].as_int() != pid) continue;
      // startedAt is in seconds since 1970, with fractions; file_clock can have another epoch, so
      // from_sys converts.
      const auto since_1970 = duration_cast<nanoseconds>(duration<double>(process["startedAt"].as_double()));
      // The CPU time goes out in steps of 100 nanoseconds: 1.5 seconds become 15,000,000.
      return ProcessFacts{process["program"].as_text(),
                          static_cast<std::uint64_t>(process["cpuSeconds"].as_double() * 1e7),
                          file_clock::from_sys(sys_time<nanoseconds>(since_1970))};
    }
    return std::nullopt;
  }

  // Reading to the zero byte waits for the answer before the list is asked for again. True means
  // that the pid is not listed now, so it also comes back for one that never was.
  bool end(std::uint32_t pid) override {
    LinuxSide(Json::object({{"do", "end"}, {"pid", pid}})).read_until('\0');
    return !facts(pid);
  }
};

}  // namespace

std::unique_ptr<ProcessSystem> process_system_new() { return std::make_unique<SimulatedProcesses>(); }
