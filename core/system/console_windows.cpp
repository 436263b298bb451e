#include "core/system/console.h"

#include <cstdlib>

#include "core/system/win32.h"

namespace {

/// Of the shell, which goes on with this console afterwards; 0 without a console.
UINT code_page_before = 0;
DWORD mode_before = 0;

HANDLE input() { return GetStdHandle(STD_INPUT_HANDLE); }

void give_back() {
  if (code_page_before) SetConsoleOutputCP(code_page_before);
  if (mode_before) SetConsoleMode(input(), mode_before);
}

/// Ctrl+C, or the console is closed.
BOOL WINAPI before_the_end(DWORD) {
  give_back();
  return FALSE;
}

}  // namespace

void prepare_console() {
  code_page_before = GetConsoleOutputCP();
  if (!GetConsoleMode(input(), &mode_before)) mode_before = 0;
  std::atexit(give_back);
  SetConsoleCtrlHandler(before_the_end, TRUE);

  if (code_page_before) SetConsoleOutputCP(CP_UTF8);
  // A click selects text, and while any is selected, whoever prints waits.
  if (mode_before) SetConsoleMode(input(), (mode_before & ~DWORD{ENABLE_QUICK_EDIT_MODE}) | ENABLE_EXTENDED_FLAGS);
}

void keep_console_readable() {
  constexpr DWORD kMinute = 60'000;
  DWORD mode = 0, users[2];
  const bool is_shown = GetConsoleWindow() && GetConsoleMode(GetStdHandle(STD_ERROR_HANDLE), &mode);
  if (is_shown && GetConsoleProcessList(users, 2) == 1) Sleep(kMinute);  // a shell would be a second one
}
