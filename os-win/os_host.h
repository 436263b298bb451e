// What the program asks of the operating system, behind one interface.
//
// It stands on process_system.h, window_system.h and programs.h, of which each platform has its own implementation.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

struct WorkArea {
  int left = 0, top = 0, width = 0, height = 0;
};

struct UserAtDesk {
  std::int64_t window = 0;  // the one in front
  bool in_fusion = false;   // which is Fusion's
  double idle_seconds = 0;  // since their last key or mouse input, in whatever program
};

/// A program that could not be launched: the kind ("NotInstalled", "Launch") and the system's words.
struct HostError {
  std::string kind;
  std::string message;
};

class OsHost {
 public:
  virtual ~OsHost() = default;

  // Fusion's processes
  /// The ids of the running Fusion360.exe processes; empty when none runs.
  virtual std::vector<std::uint32_t> fusion_pids() = 0;
  /// Kernel and user time of these processes together, in units of 100 nanoseconds.
  virtual std::uint64_t process_time(const std::vector<std::uint32_t>& pids) = 0;
  /// When the first of them started, on the clock of file times; nothing when none runs.
  virtual std::optional<std::filesystem::file_time_type> fusion_started_at() = 0;
  /// When a process started, on the same clock, to a few hundredths of a second; nothing when it has ended.
  virtual std::optional<std::filesystem::file_time_type> started_at(std::uint32_t pid) = 0;
  /// Whether a program of one of these names runs.
  virtual bool any_runs(const std::vector<std::string>& images) = 0;
  /// The ids of the running processes of that program of Autodesk's.
  virtual std::vector<std::uint32_t> autodesk_pids(const std::string& image) = 0;
  /// Whether a process runs a program out of Autodesk's folders; false when that can't be told.
  virtual bool is_autodesks(std::uint32_t pid) = 0;
  /// Ends a process and those that it started; whether there was one.
  virtual bool end_tree(std::uint32_t pid) = 0;
  /// Starts Fusion minimised and waits a few seconds for its process. Nothing on
  /// success, whether or not the process is visible yet.
  virtual std::optional<HostError> launch_fusion() = 0;
  /// Returns at once; for that long Fusion's windows don't take the foreground
  /// from the user: they go behind the others, or are minimised without activation.
  virtual void keep_fusion_in_background(double seconds, bool minimise) = 0;
  /// Whether the user brought Fusion to the front while it was kept in the background.
  virtual bool user_chose_fusion() = 0;
  /// Whether Fusion is in front and the user has pressed a key or moved the mouse in the last `seconds`.
  virtual bool user_works_in_fusion(double seconds) = 0;
  /// Nothing when the system doesn't tell.
  virtual std::optional<UserAtDesk> user_presence() = 0;

  // Windows on the desktop
  virtual bool window_is_hung(std::int64_t hwnd) = 0;
  virtual bool window_is_maximised(std::int64_t hwnd) = 0;
  /// The window's DPI divided by 96; 1 when unknown.
  virtual double window_dpi_scale(std::int64_t hwnd) = 0;
  /// Screen coordinates of the client area's corner; (0, 0) for no window.
  virtual std::pair<int, int> client_origin(std::int64_t hwnd) = 0;
  virtual std::optional<WorkArea> monitor_work_area(std::int64_t hwnd) = 0;

  // Fusion's installation
  /// The newest complete launcher, else Fusion360.exe; nothing when Fusion is not installed.
  virtual std::optional<std::filesystem::path> fusion_launcher_path() = 0;
  /// Whether both Fusion360.exe and a complete launcher are there.
  virtual bool fusion_installed() = 0;
  /// Whether a second build has come lately: Fusion restarts itself while it changes over.
  virtual bool fusion_updates_itself() = 0;
  /// Removes what an interrupted installation left, as long as there is no Fusion360.exe; the removed folders.
  virtual std::vector<std::filesystem::path> clean_partial_webdeploy_dirs() = 0;

  // Folders
  /// Every folder in which Fusion looks for add-ins.
  virtual std::vector<std::filesystem::path> addin_dirs() = 0;
  /// Folders with Fusion's application logs, newest first.
  virtual std::vector<std::filesystem::path> fusion_log_dirs() = 0;
  virtual std::filesystem::path home_dir() = 0;
  /// ~/.zurn/velquin
  virtual std::filesystem::path bridge_state_dir() = 0;
  virtual std::filesystem::path temp_dir() = 0;
  virtual std::filesystem::path mech_journal_dir() = 0;
  /// The path's short 8.3 form, or the path itself where there is none.
  virtual std::string short_path(const std::string& path) = 0;
  /// %APPDATA% and %LOCALAPPDATA%.
  virtual std::filesystem::path roaming_dir() = 0;
  virtual std::filesystem::path local_dir() = 0;
};

std::unique_ptr<OsHost> os_host_new();
