// The host interface on a machine without Windows: Fusion's processes are this
// machine's processes, its windows the simulated desktop's.

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <cstdlib>
#include <sstream>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "os-win/focus_guard.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"
#include "os-win/window_system.h"

namespace fs = std::filesystem;

namespace {

constexpr double kLaunchWaitSeconds = 5;
constexpr std::size_t kCommLength = 15;  // the kernel keeps no more of a process's name

fs::path folder_or(const char* variable, const fs::path& otherwise) {
  const std::string value = environment(variable);
  return value.empty() ? otherwise : fs::path(value);
}

struct Process {
  std::uint32_t pid = 0;
  std::uint32_t parent = 0;
  std::string name;
  std::uint64_t cpu_ticks = 0;
  std::uint64_t started_at_tick = 0;  // since the machine started
};

/// Nothing for a process that has ended and only waits to be reaped.
std::optional<Process> read_process(const fs::path& folder) {
  const std::string stat = read_file(folder / "stat").text;
  const std::size_t open = stat.find('('), close = stat.rfind(')');
  if (open == std::string::npos || close == std::string::npos) return std::nullopt;
  std::istringstream rest(stat.substr(close + 1));
  std::string state, skipped;
  std::uint32_t parent = 0;
  rest >> state >> parent;
  for (int field = 5; field < 14; ++field) rest >> skipped;
  std::uint64_t user = 0, system = 0, started = 0;
  rest >> user >> system;
  for (int field = 16; field < 22; ++field) rest >> skipped;
  rest >> started;
  if (state == "Z" || state == "X") return std::nullopt;
  return Process{static_cast<std::uint32_t>(std::atoi(stat.c_str())), parent, stat.substr(open + 1, close - open - 1),
                 user + system, started};
}

/// The folders of all processes.
std::vector<fs::path> process_folders() {
  std::vector<fs::path> folders;
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator("/proc", error))
    if (std::isdigit(static_cast<unsigned char>(entry.path().filename().string()[0]))) folders.push_back(entry.path());
  return folders;
}

double ticks_per_second() { return static_cast<double>(::sysconf(_SC_CLK_TCK)); }

/// Several simulated desktops may run on one machine; a process belongs to the
/// one whose local application data it was started with.
bool belongs_to_this_desktop(const fs::path& folder) {
  const std::string variables = '\0' + read_file(folder / "environ").text;
  if (variables.size() == 1) return false;  // it is just starting or ending, and may be anybody's
  const std::string ours = environment("LOCALAPPDATA");
  const std::size_t at = variables.find(std::string("\0LOCALAPPDATA=", 14));
  return at == std::string::npos ? ours.empty() : variables.compare(at + 14, ours.size() + 1, ours + '\0') == 0;
}

std::vector<Process> processes_named(const std::vector<std::string>& names) {
  std::vector<Process> found;
  for (const fs::path& folder : process_folders()) {
    const std::string comm(trim(read_file(folder / "comm").text));
    const auto matches = [&](std::string_view name) { return ascii_iequals(name.substr(0, kCommLength), comm); };
    if (std::none_of(names.begin(), names.end(), matches) || !belongs_to_this_desktop(folder)) continue;
    if (auto process = read_process(folder)) found.push_back(std::move(*process));
  }
  std::sort(found.begin(), found.end(), [](const Process& a, const Process& b) { return a.pid < b.pid; });
  return found;
}

/// The path of the program that runs, or of the script that plays it.
std::string program_path(std::uint32_t pid) {
  const std::string arguments = read_file(fs::path("/proc") / std::to_string(pid) / "cmdline").text;
  for (const std::string& argument : split(arguments, std::string_view("\0", 1)))
    if (lower(argument).ends_with(".exe")) return argument;
  return {};
}

std::vector<std::uint32_t> pids_of(const std::vector<Process>& processes) {
  std::vector<std::uint32_t> pids;
  for (const Process& process : processes) pids.push_back(process.pid);
  return pids;
}

void end_children_of(std::uint32_t pid) {
  for (const fs::path& folder : process_folders()) {
    const std::optional<Process> process = read_process(folder);
    if (!process || process->parent != pid) continue;
    end_children_of(process->pid);
    end_process(process->pid);
  }
}

bool is_build_folder(const fs::path& folder) {
  const std::string name = folder.filename().string();
  return name.size() >= 32 && name.find_first_not_of("0123456789abcdef") == std::string::npos;
}

class PosixHost : public OsHost {
 public:
  std::vector<std::uint32_t> fusion_pids() override { return pids_of(processes_named({"Fusion360.exe"})); }

  std::uint64_t fusion_process_time() override {
    std::uint64_t ticks = 0;
    for (const Process& process : processes_named({"Fusion360.exe"})) ticks += process.cpu_ticks;
    return ticks * (10'000'000 / static_cast<std::uint64_t>(::sysconf(_SC_CLK_TCK)));
  }

  std::optional<fs::file_time_type> fusion_started_at() override {
    std::optional<std::uint64_t> first;
    for (const Process& process : processes_named({"Fusion360.exe"}))
      first = std::min(first.value_or(process.started_at_tick), process.started_at_tick);
    if (!first) return std::nullopt;
    const double running = std::atof(read_file("/proc/uptime").text.c_str());  // the machine, in seconds
    const std::chrono::duration<double> ago(running - static_cast<double>(*first) / ticks_per_second());
    return fs::file_time_type::clock::now() - std::chrono::duration_cast<fs::file_time_type::duration>(ago);
  }

  bool any_runs(const std::vector<std::string>& images) override { return !processes_named(images).empty(); }

  bool end_all(const std::string& image) override {
    std::vector<std::uint32_t> pids = pids_of(processes_named({image}));
    std::erase_if(pids, [&](std::uint32_t pid) { return !is_autodesks(pid); });
    for (const std::uint32_t pid : pids) end_process(pid);
    return !pids.empty();
  }

  bool is_autodesks(std::uint32_t pid) override { return contains(program_path(pid), "/Autodesk/"); }

  bool end_tree(std::uint32_t pid) override {
    if (!process_is_running(pid)) return false;
    end_children_of(pid);
    return end_process(pid);
  }

  std::optional<HostError> launch_fusion() override {
    const auto launcher = fusion_launcher_path();
    if (!launcher) return HostError{"NotInstalled", "no webdeploy hash dir holds a complete Fusion360.exe"};
    ProgramStart start;
    start.command = {launcher->string()};
    start.folder = launcher->parent_path();
    const StartedProgram started = start_program(start);
    if (started.pid == 0) return HostError{"Launch", started.problem};
    const double deadline = now_secs() + kLaunchWaitSeconds;
    while (fusion_pids().empty() && now_secs() < deadline) sleep_secs(0.5);
    return std::nullopt;
  }

  void keep_fusion_in_background(double seconds, bool minimise) override {
    start_focus_guard(seconds, minimise, [] {
      return pids_of(processes_named({"Fusion360.exe", "FusionLauncher.exe", "AdskIdentityManager.exe"}));
    });
  }
  bool user_chose_fusion() override { return ::user_chose_fusion(); }
  bool user_works_in_fusion(double seconds) override {
    const auto front = windows_->foreground();
    const std::vector<std::uint32_t> pids = fusion_pids();
    return front && front->idle_seconds < seconds && std::find(pids.begin(), pids.end(), front->pid) != pids.end();
  }
  bool is_administrator() override { return ::geteuid() == 0; }
  void tie_to_this_program(std::uint32_t) override {}  // programs.h does it when it starts one

  bool window_is_hung(std::int64_t hwnd) override { return facts(hwnd).hung; }
  bool window_is_maximised(std::int64_t hwnd) override { return facts(hwnd).maximised; }
  double window_dpi_scale(std::int64_t hwnd) override { return facts(hwnd).dpi_scale; }
  std::pair<int, int> client_origin(std::int64_t hwnd) override { return facts(hwnd).client_origin; }
  std::optional<WorkArea> monitor_work_area(std::int64_t hwnd) override {
    const auto known = windows_->facts(hwnd);
    return known ? std::optional(known->work_area) : std::nullopt;
  }

  std::optional<fs::path> fusion_launcher_path() override {
    std::optional<fs::path> launcher, program;
    for (const fs::path& build : builds()) {
      if (!launcher && fs::exists(build / "FusionLauncher.exe") && fs::exists(build / "FusionLauncher.exe.ini"))
        launcher = build / "FusionLauncher.exe";
      if (!program && fs::exists(build / "Fusion360.exe")) program = build / "Fusion360.exe";
    }
    return launcher ? launcher : program;
  }

  bool fusion_installed() override {
    const auto all = builds();
    return std::any_of(all.begin(), all.end(), [](const fs::path& build) { return is_complete(build); });
  }

  int deployed_builds() override {
    const auto all = builds();
    return static_cast<int>(std::count_if(all.begin(), all.end(), is_complete));
  }

  std::vector<fs::path> clean_partial_webdeploy_dirs() override {
    std::vector<fs::path> removed;
    for (const fs::path& build : builds()) {
      std::error_code error;
      if (is_build_folder(build) && !is_complete(build) && fs::remove_all(build, error) > 0 && !error)
        removed.push_back(build);
    }
    return removed;
  }

  std::vector<fs::path> addin_dirs() override {
    return {roaming_dir() / "Autodesk" / "Autodesk Fusion 360" / "API" / "AddIns",
            roaming_dir() / "Autodesk" / "FusionAddins"};
  }

  std::vector<fs::path> fusion_log_dirs() override {
    std::vector<std::pair<fs::file_time_type, fs::path>> found;
    std::error_code error;
    for (const fs::directory_entry& user :
         fs::directory_iterator(local_dir() / "Autodesk" / "Autodesk Fusion 360", error)) {
      const fs::path logs = user.path().filename() == "logs" ? user.path() : user.path() / "logs";
      std::error_code missing;
      if (fs::is_directory(logs, missing)) found.emplace_back(fs::last_write_time(logs, missing), logs);
    }
    std::sort(found.rbegin(), found.rend());
    std::vector<fs::path> dirs;
    for (auto& [time, path] : found) dirs.push_back(std::move(path));
    return dirs;
  }

  fs::path home_dir() override { return folder_or("USERPROFILE", folder_or("HOME", "/")); }
  fs::path bridge_state_dir() override { return home_dir() / ".zurn" / "velquin"; }
  fs::path temp_dir() override { return folder_or("TEMP", fs::temp_directory_path()); }
  fs::path mech_journal_dir() override { return local_dir() / "Zurn" / "Velquin" / "mechanical"; }
  std::string short_path(const std::string& path) override { return path; }
  fs::path roaming_dir() override { return folder_or("APPDATA", home_dir() / "AppData" / "Roaming"); }
  fs::path local_dir() override { return folder_or("LOCALAPPDATA", home_dir() / "AppData" / "Local"); }

 private:
  static bool is_complete(const fs::path& build) {
    return fs::exists(build / "Fusion360.exe") && fs::exists(build / "FusionLauncher.exe.ini");
  }

  /// Fusion's installed builds, newest first.
  std::vector<fs::path> builds() {
    std::vector<std::pair<fs::file_time_type, fs::path>> found;
    std::error_code error;
    for (const fs::directory_entry& entry :
         fs::directory_iterator(local_dir() / "Autodesk" / "webdeploy" / "production", error))
      if (entry.is_directory(error)) found.emplace_back(entry.last_write_time(error), entry.path());
    std::sort(found.rbegin(), found.rend());
    std::vector<fs::path> paths;
    for (auto& [time, path] : found) paths.push_back(std::move(path));
    return paths;
  }

  WindowFacts facts(std::int64_t hwnd) { return windows_->facts(hwnd).value_or(WindowFacts()); }

  std::unique_ptr<WindowSystem> windows_ = window_system_new();
};

}  // namespace

std::unique_ptr<OsHost> os_host_new() { return std::make_unique<PosixHost>(); }
