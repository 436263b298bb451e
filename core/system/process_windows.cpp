#include "core/system/process.h"
#include "core/system/win32.h"

std::uint32_t process_id() { return GetCurrentProcessId(); }

bool process_is_running(std::uint32_t pid) {
  const Handle process(OpenProcess(SYNCHRONIZE, FALSE, pid));
  // An ended process can be opened for as long as anybody holds a handle of it.
  return process ? WaitForSingleObject(process.get(), 0) == WAIT_TIMEOUT : GetLastError() == ERROR_ACCESS_DENIED;
}
