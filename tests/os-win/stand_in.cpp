// Stands for Fusion's programs under Wine, and plays the one whose name it has.
//
// FusionLauncher.exe notes in "shown" how it was asked to show itself, starts the Fusion360.exe beside it and ends.
// Fusion360.exe starts a FusionCEF.exe if there is one, has a window, and notes its handle in "window". It maximises
// that, or hangs, when a file "maximise" or "hang" appears beside it. Under any other name it only waits.

#include <fstream>

#include "core/system/win32.h"

namespace fs = std::filesystem;

namespace {

constexpr DWORD kLifeMilliseconds = 600'000;  // should its test crash

void start(const fs::path& program) {
  STARTUPINFOW startup{};
  startup.cb = sizeof startup;
  PROCESS_INFORMATION made;
  CreateProcessW(program.c_str(), nullptr, nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &made);
}

void note(const fs::path& file, std::intptr_t number) { std::ofstream(file, std::ios::binary) << number << '\n'; }

void show_window(const fs::path& folder) {
  WNDCLASSW kind{};
  kind.lpfnWndProc = DefWindowProcW;
  kind.lpszClassName = L"StandIn";
  RegisterClassW(&kind);
  RECT frame{200, 150, 600, 450};  // of its client area
  AdjustWindowRect(&frame, WS_OVERLAPPEDWINDOW, FALSE);
  const HWND window =
      CreateWindowW(L"StandIn", L"Autodesk Fusion", WS_OVERLAPPEDWINDOW | WS_VISIBLE, frame.left, frame.top,
                    frame.right - frame.left, frame.bottom - frame.top, nullptr, nullptr, nullptr, nullptr);
  note(folder / "window", reinterpret_cast<std::intptr_t>(window));
  const DWORD started = GetTickCount();
  while (GetTickCount() - started < kLifeMilliseconds && !fs::exists(folder / "hang")) {
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessageW(&message);
    if (DeleteFileW((folder / "maximise").c_str())) ShowWindow(window, SW_MAXIMIZE);
    MsgWaitForMultipleObjects(0, nullptr, FALSE, 20, QS_ALLINPUT);
  }
}

}  // namespace

int main() {
  wchar_t path[MAX_PATH];
  GetModuleFileNameW(nullptr, path, MAX_PATH);
  const fs::path own = path, folder = own.parent_path();
  if (own.filename() == "FusionLauncher.exe") {
    STARTUPINFOW startup;
    GetStartupInfoW(&startup);
    note(folder / "shown", startup.dwFlags & STARTF_USESHOWWINDOW ? startup.wShowWindow : SW_SHOWDEFAULT);
    start(folder / "Fusion360.exe");
    return 0;
  }
  if (own.filename() == "Fusion360.exe") {
    start(folder / "FusionCEF.exe");
    show_window(folder);
  }
  Sleep(kLifeMilliseconds);
}
