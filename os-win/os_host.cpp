// The host interface, made of the platform's processes, windows and files.

#include "os-win/os_host.h"

#include <algorithm>
#include <chrono>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/focus_guard.h"
#include "os-win/process_system.h"
#include "os-win/programs.h"
#include "os-win/window_system.h"

namespace fs = std::filesystem;

namespace {

constexpr double kLaunchWaitSeconds = 5;
constexpr const char* kFusion = "Fusion360.exe";
constexpr const char* kLauncher = "FusionLauncher.exe";
constexpr const char* kDeployed = "Autodesk/webdeploy/production";
constexpr std::chrono::minutes kLongestUpdate{30};

fs::path folder_or(const char* variable, const fs::path& otherwise) {
  const std::string value = environment(variable);
  return value.empty() ? otherwise : fs::path(value);
}

bool is_there(const fs::path& path) {
  std::error_code error;
  return fs::exists(path, error);
}

/// The folders in `parent`.
std::vector<fs::path> folders_in(const fs::path& parent) {
  std::vector<fs::path> folders;
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(parent, error))
    if (entry.is_directory(error)) folders.push_back(entry.path());
  return folders;
}

std::vector<fs::path> newest_first(std::vector<fs::path> paths) {
  std::vector<std::pair<std::optional<fs::file_time_type>, fs::path>> dated;
  for (fs::path& path : paths) dated.emplace_back(changed_at(path), path);
  std::sort(dated.rbegin(), dated.rend());
  std::ranges::transform(dated, paths.begin(), [](const auto& entry) { return entry.second; });
  return paths;
}

// The launcher may lie beside Fusion, or in a folder of its own: its .ini then names the build that it starts.
bool has_fusion(const fs::path& folder) { return is_there(folder / kFusion); }
bool has_launcher(const fs::path& folder) {
  return is_there(folder / kLauncher) && is_there(folder / "FusionLauncher.exe.ini");
}

bool is_build_folder(const fs::path& folder) {
  const std::string name = folder.filename().string();
  return name.size() >= 32 && name.find_first_not_of("0123456789abcdef") == std::string::npos;
}

class Host : public OsHost {
 public:
  std::vector<std::uint32_t> fusion_pids() override { return processes_->named({kFusion}); }

  std::uint64_t process_time(const std::vector<std::uint32_t>& pids) override {
    std::uint64_t time = 0;
    for (const std::uint32_t pid : pids)
      if (const auto process = processes_->facts(pid)) time += process->cpu_time;
    return time;
  }

  std::optional<fs::file_time_type> fusion_started_at() override {
    std::optional<fs::file_time_type> first;
    for (const std::uint32_t pid : fusion_pids())
      if (const auto started = started_at(pid); started && (!first || *started < *first)) first = started;
    return first;
  }

  std::optional<fs::file_time_type> started_at(std::uint32_t pid) override {
    const auto process = processes_->facts(pid);
    return process ? std::optional(process->started_at) : std::nullopt;
  }

  bool any_runs(const std::vector<std::string>& images) override { return !processes_->named(images).empty(); }

  std::vector<std::uint32_t> autodesk_pids(const std::string& image) override {
    std::vector<std::uint32_t> pids = processes_->named({image});
    std::erase_if(pids, [&](std::uint32_t pid) { return !is_autodesks(pid); });
    return pids;
  }

  bool is_autodesks(std::uint32_t pid) override {
    const auto process = processes_->facts(pid);
    return process && contains(lower(process->program), "/autodesk/");
  }

  bool end_tree(std::uint32_t pid) override {
    if (!processes_->facts(pid)) return false;
    for (const std::uint32_t child : processes_->children_of(pid)) end_tree(child);
    return processes_->end(pid);
  }

  std::optional<HostError> launch_fusion() override {
    const auto launcher = fusion_launcher_path();
    if (!launcher) return HostError{"NotInstalled", "no webdeploy hash dir holds a complete Fusion360.exe"};
    ProgramStart start;
    start.command = {launcher->string()};
    start.folder = launcher->parent_path();
    start.minimised = true;
    const StartedProgram started = start_program(start);
    if (started.pid == 0) return HostError{"Launch", started.problem};
    const double deadline = now_secs() + kLaunchWaitSeconds;
    while (fusion_pids().empty() && now_secs() < deadline) sleep_secs(0.5);
    return std::nullopt;
  }

  void keep_fusion_in_background(double seconds, bool minimise) override {
    start_focus_guard(seconds, minimise, [] {
      return process_system_new()->named({kFusion, "FusionLauncher.exe", "AdskIdentityManager.exe"});
    });
  }
  bool user_chose_fusion() override { return ::user_chose_fusion(); }
  bool user_works_in_fusion(double seconds) override {
    const auto user = user_presence();
    return user && user->in_fusion && user->idle_seconds < seconds;
  }
  std::optional<UserAtDesk> user_presence() override {
    const auto front = windows_->foreground();
    if (!front) return std::nullopt;
    const std::vector<std::uint32_t> pids = fusion_pids();
    return UserAtDesk{front->hwnd, std::find(pids.begin(), pids.end(), front->pid) != pids.end(), front->idle_seconds};
  }

  bool window_is_hung(std::int64_t hwnd) override { return facts(hwnd).hung; }
  bool window_is_maximised(std::int64_t hwnd) override { return facts(hwnd).maximised; }
  double window_dpi_scale(std::int64_t hwnd) override { return facts(hwnd).dpi_scale; }
  std::pair<int, int> client_origin(std::int64_t hwnd) override { return facts(hwnd).client_origin; }
  std::optional<WorkArea> monitor_work_area(std::int64_t hwnd) override { return facts(hwnd).work_area; }

  std::optional<fs::path> fusion_launcher_path() override {
    const std::vector<fs::path> folders = deployed_folders();
    if (const auto found = std::ranges::find_if(folders, has_launcher); found != folders.end())
      return *found / kLauncher;
    if (const auto found = std::ranges::find_if(folders, has_fusion); found != folders.end()) return *found / kFusion;
    return std::nullopt;
  }

  bool fusion_installed() override {
    const std::vector<fs::path> folders = deployed_folders();
    return std::ranges::any_of(folders, has_fusion) && std::ranges::any_of(folders, has_launcher);
  }

  bool fusion_updates_itself() override {
    std::vector<fs::path> builds = deployed_folders();
    std::erase_if(builds, [](const fs::path& folder) { return !has_fusion(folder); });
    if (builds.size() < 2) return false;
    const auto newest = changed_at(builds.front());  // the old build may stay for weeks
    return newest && fs::file_time_type::clock::now() - *newest < kLongestUpdate;
  }

  std::vector<fs::path> clean_partial_webdeploy_dirs() override {
    std::vector<fs::path> removed;
    const std::vector<fs::path> folders = deployed_folders();
    if (std::ranges::any_of(folders, has_fusion)) return removed;  // any other folder may belong to it
    for (const fs::path& folder : folders)
      if (is_build_folder(folder) && !remove_tree(folder)) removed.push_back(folder);
    return removed;
  }

  std::vector<fs::path> addin_dirs() override {
    return {roaming_dir() / "Autodesk" / "Autodesk Fusion 360" / "API" / "AddIns",
            roaming_dir() / "Autodesk" / "FusionAddins"};
  }

  std::vector<fs::path> fusion_log_dirs() override {
    std::vector<fs::path> found;
    for (const fs::path& user : folders_in(local_dir() / "Autodesk" / "Autodesk Fusion 360")) {
      const fs::path logs = user.filename() == "logs" ? user : user / "logs";
      std::error_code missing;
      if (fs::is_directory(logs, missing)) found.push_back(logs);
    }
    return newest_first(std::move(found));
  }

  fs::path home_dir() override { return folder_or("USERPROFILE", folder_or("HOME", "/")); }
  fs::path bridge_state_dir() override { return home_dir() / ".zurn" / "velquin"; }
  fs::path temp_dir() override {
    const std::string named = environment("TEMP");
    return named.empty() ? fs::temp_directory_path() : fs::path(named);
  }
  fs::path mech_journal_dir() override { return local_dir() / "Zurn" / "Velquin" / "mechanical"; }
  std::string short_path(const std::string& path) override { return short_spelling(path); }
  fs::path roaming_dir() override { return folder_or("APPDATA", home_dir() / "AppData" / "Roaming"); }
  fs::path local_dir() override { return folder_or("LOCALAPPDATA", home_dir() / "AppData" / "Local"); }

 private:
  /// Where Fusion's installer puts launchers and builds; newest first.
  std::vector<fs::path> deployed_folders() {
    std::vector<fs::path> folders;
    for (const fs::path& root : {local_dir(), fs::path(environment("ProgramFiles"))})  // for this user, or for all
      if (!root.empty()) std::ranges::copy(folders_in(root / kDeployed), std::back_inserter(folders));
    return newest_first(std::move(folders));
  }

  WindowFacts facts(std::int64_t hwnd) { return windows_->facts(hwnd).value_or(WindowFacts()); }

  std::unique_ptr<ProcessSystem> processes_ = process_system_new();
  std::unique_ptr<WindowSystem> windows_ = window_system_new();
};

}  // namespace

std::unique_ptr<OsHost> os_host_new() { return std::make_unique<Host>(); }
