/*
 * Learns whether a process runs by sending it signal 0, which is checked but not delivered.
 */
#include <signal.h>
#include <unistd.h>

#include <cerrno>

#include "core/system/process.h"

std::uint32_t process_id() { return static_cast<std::uint32_t>(::getpid()); }

bool process_is_running(std::uint32_t pid) {
  const auto id = static_cast<pid_t>(pid);
  // Ids of 0 and below would address whole groups of processes. EPERM comes from a process that
  // exists but belongs to somebody else.
  return id > 0 && (::kill(id, 0) == 0 || errno == EPERM);
}
