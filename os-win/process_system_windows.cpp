#include "core/system/win32.h"
// It needs what win32.h brings.
#include <tlhelp32.h>

#include <algorithm>

#include "core/base/text.h"
#include "os-win/process_system.h"
#include "os-win/programs.h"

namespace {

std::uint64_t ticks_of(const FILETIME& time) { return std::uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime; }

template <typename Test>
std::vector<std::uint32_t> processes_where(const Test& fits) {
  std::vector<std::uint32_t> pids;
  const Handle snapshot(CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0));
  PROCESSENTRY32W entry{};
  entry.dwSize = sizeof entry;
  for (BOOL more = Process32FirstW(snapshot.get(), &entry); more; more = Process32NextW(snapshot.get(), &entry))
    if (fits(entry)) pids.push_back(entry.th32ProcessID);
  return pids;
}

class WindowsProcesses : public ProcessSystem {
 public:
  std::vector<std::uint32_t> named(const std::vector<std::string>& names) override {
    return processes_where([&](const PROCESSENTRY32W& entry) {
      const std::string file = from_wide(entry.szExeFile);
      return std::ranges::any_of(names, [&](const std::string& name) { return ascii_iequals(name, file); });
    });
  }

  /// A process names its parent's id for ever, also when a later process has got it: a child is never the older one.
  std::vector<std::uint32_t> children_of(std::uint32_t pid) override {
    const auto parent = facts(pid);
    if (!parent) return {};
    return processes_where([&](const PROCESSENTRY32W& entry) {
      const auto child = entry.th32ParentProcessID == pid ? facts(entry.th32ProcessID) : std::nullopt;
      return child && child->started_at >= parent->started_at;
    });
  }

  std::optional<ProcessFacts> facts(std::uint32_t pid) override {
    const Handle process(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, pid));
    DWORD exit_code = 0;
    FILETIME created, ended, kernel, user;
    if (!process || !GetExitCodeProcess(process.get(), &exit_code) || exit_code != STILL_ACTIVE ||
        !GetProcessTimes(process.get(), &created, &ended, &kernel, &user))
      return std::nullopt;
    DWORD length = UNICODE_STRING_MAX_CHARS;
    std::wstring program(length, L'\0');
    program.resize(QueryFullProcessImageNameW(process.get(), 0, program.data(), &length) ? length : 0);
    return ProcessFacts{replace_all(from_wide(program), "\\", "/"), ticks_of(kernel) + ticks_of(user),
                        file_time_of(ticks_of(created))};
  }

  bool end(std::uint32_t pid) override { return end_process(pid); }
};

}  // namespace

std::unique_ptr<ProcessSystem> process_system_new() { return std::make_unique<WindowsProcesses>(); }
