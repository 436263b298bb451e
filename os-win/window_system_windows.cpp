/*
 * Answers questions about desktop windows and gives them orders through Win32. Windows travel as
 * 64-bit integers and become handles again at each call. facts() combines what the window tells
 * with what its nearest monitor tells, while orders to windows are queued rather than waited for.
 * Locking the foreground goes through one object for the whole process, which keeps the user's
 * settings until they are restored, by a call or by a console event.
 */
#include "core/system/win32.h"
// It needs what win32.h brings.
#include <shellscalingapi.h>

#include <mutex>

#include "os-win/window_system.h"

namespace {

constexpr DWORD kLockMilliseconds = 300'000;

HWND window_of(std::int64_t hwnd) { return reinterpret_cast<HWND>(static_cast<std::intptr_t>(hwnd)); }

// The window's own DPI comes first, then its monitor's; if neither is known, the scale is 1. 144
// DPI gives 144 / 96 = 1.5.
double dpi_scale_of(HWND window, HMONITOR monitor) {
  UINT dpi = GetDpiForWindow(window), vertical = 0;
  if (dpi == 0 && GetDpiForMonitor(monitor, MDT_EFFECTIVE_DPI, &dpi, &vertical) != S_OK) dpi = 0;
  return dpi == 0 ? 1 : static_cast<double>(dpi) / USER_DEFAULT_SCREEN_DPI;
}

std::optional<WorkArea> work_area_of(HMONITOR monitor) {
  MONITORINFO info{};
  // GetMonitorInfoW fails unless the structure's size is filled in first.
  info.cbSize = sizeof info;
  if (!GetMonitorInfoW(monitor, &info)) return std::nullopt;
  const RECT& area = info.rcWork;
  return WorkArea{area.left, area.top, area.right - area.left, area.bottom - area.top};
}

/// The user's settings while they are changed. They are changed for this session only, and only those that were read.
class ForegroundSettings {
 public:
  static ForegroundSettings& of_this_session() {
    static auto* settings = new ForegroundSettings;  // never destroyed: guards may outlive main()
    return *settings;
  }

  // Each lock() takes the values it finds as the ones to put back, so a restore() belongs between
  // two lock() calls.
  void lock() {
    const std::lock_guard held(mutex_);
    if (DWORD timeout = 0; SystemParametersInfoW(SPI_GETFOREGROUNDLOCKTIMEOUT, 0, &timeout, 0)) {
      timeout_ = timeout;
      set_timeout(kLockMilliseconds);
    }
    if (ANIMATIONINFO info{sizeof info, 0}; SystemParametersInfoW(SPI_GETANIMATION, sizeof info, &info, 0)) {
      animation_ = info.iMinAnimate;
      set_animation(0);
    }
    locked_ = LockSetForegroundWindow(LSFW_LOCK);
  }

  // Each saved value is taken out as it is put back, so a second restore() changes nothing.
  void restore() {
    const std::lock_guard held(mutex_);
    if (const auto timeout = std::exchange(timeout_, std::nullopt)) set_timeout(*timeout);
    if (const auto animation = std::exchange(animation_, std::nullopt)) set_animation(*animation);
    if (std::exchange(locked_, false)) LockSetForegroundWindow(LSFW_UNLOCK);
  }

 private:
  ForegroundSettings() { SetConsoleCtrlHandler(before_the_end, TRUE); }

  /// Ctrl+C, or the console is closed.
  static BOOL WINAPI before_the_end(DWORD) {
    // Windows runs this handler on a thread of its own, which is why lock() and restore() share a
    // mutex. Returning FALSE afterwards lets the next handler, by default the one that ends the
    // process, have its turn.
    of_this_session().restore();
    return FALSE;
  }
  static void set_timeout(DWORD milliseconds) {
    // For this setting the number itself travels in the pointer argument, not its address. The
    // last 0 keeps the change out of the user's profile.
    SystemParametersInfoW(SPI_SETFOREGROUNDLOCKTIMEOUT, 0, reinterpret_cast<void*>(std::uintptr_t{milliseconds}), 0);
  }
  static void set_animation(int on) {
    ANIMATIONINFO info{sizeof info, on};
    SystemParametersInfoW(SPI_SETANIMATION, sizeof info, &info, 0);
  }

  std::mutex mutex_;
  std::optional<DWORD> timeout_;
  std::optional<int> animation_;
  bool locked_ = false;
};

/// No call here waits for the window's program, which may hang.
class DesktopWindows : public WindowSystem {
 public:
  std::optional<Foreground> foreground() override {
    LASTINPUTINFO input{sizeof input, 0};
    if (!GetLastInputInfo(&input)) return std::nullopt;
    const DWORD idle_milliseconds = GetTickCount() - input.dwTime;  // right also when the count has wrapped
    const HWND window = GetForegroundWindow();
    DWORD pid = 0;
    if (window) GetWindowThreadProcessId(window, &pid);
    return Foreground{reinterpret_cast<std::intptr_t>(window), pid, idle_milliseconds / 1000.0};
  }

  std::optional<WindowFacts> facts(std::int64_t hwnd) override {
    const HWND window = window_of(hwnd);
    const HMONITOR monitor = MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST);
    POINT corner{};
    if (!ClientToScreen(window, &corner)) corner = {};
    return WindowFacts{IsHungAppWindow(window) != 0,
                       IsZoomed(window) != 0,
                       dpi_scale_of(window, monitor),
                       {corner.x, corner.y},
                       work_area_of(monitor)};
  }

  void put_behind(std::int64_t hwnd) override {
    // The zeros for place and size are ignored because of SWP_NOMOVE and SWP_NOSIZE.
    // SWP_ASYNCWINDOWPOS posts the request to the window's thread, so a hung program can't block
    // this one.
    SetWindowPos(window_of(hwnd), HWND_BOTTOM, 0, 0, 0, 0,
                 SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE | SWP_ASYNCWINDOWPOS);
  }
  void minimise(std::int64_t hwnd) override { ShowWindowAsync(window_of(hwnd), SW_SHOWMINNOACTIVE); }

  void lock_foreground(bool on) override {
    ForegroundSettings& settings = ForegroundSettings::of_this_session();
    on ? settings.lock() : settings.restore();
  }
};

}  // namespace

std::unique_ptr<WindowSystem> window_system_new() { return std::make_unique<DesktopWindows>(); }
