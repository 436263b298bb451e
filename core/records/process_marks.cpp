#include "core/records/process_marks.h"

#include <chrono>
#include <cmath>

#include "core/system/process.h"
#include "os-win/os_host.h"

namespace {

/// Seconds by which a system may be out when it tells twice when a process started.
constexpr double kStartError = 2;

/// Seconds since 1970 by the system's own clock; null when it doesn't tell.
Json start_of(OsHost& host, std::uint32_t pid) {
  const auto started = host.started_at(pid);
  if (!started) return {};
  return std::chrono::duration<double>(std::chrono::file_clock::to_sys(*started).time_since_epoch()).count();
}

}  // namespace

Json process_mark(OsHost& host, std::uint32_t pid) {
  return Json::object({{"pid", pid}, {"startedAt", start_of(host, pid)}});
}

bool still_runs(OsHost& host, const Json& mark) {
  const auto pid = static_cast<std::uint32_t>(mark["pid"].as_int());
  if (pid == 0) return false;
  const Json &noted = mark["startedAt"], now = start_of(host, pid);
  if (!noted.is_number()) return now.is_number() || process_is_running(pid);
  return now.is_number() && std::abs(noted.as_double() - now.as_double()) < kStartError;
}
