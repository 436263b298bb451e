#include "core/cloud/account.h"

#include <algorithm>
#include <chrono>

#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kUsage = "usage.json";

std::string this_month() { return utc_time_text(static_cast<double>(unix_now()), "%Y-%m"); }

std::int64_t calls_in(const Json& usage, const std::string& month) {
  return usage["month"] == Json(month) ? std::max<std::int64_t>(0, usage["calls"].as_int()) : 0;
}

}  // namespace

fs::path aps_dir(const HandlerContext& context) { return context.host().home_dir() / ".zurn" / "fusion-aps"; }

Json aps_read_json(const fs::path& folder, std::string_view name) {
  return read_json_file(folder / name).value_or(Json::object());
}

std::string aps_write_json(const fs::path& folder, std::string_view name, const Json& value) {
  return write_private_file(folder / name, json_pretty_text(value));
}

std::string aps_client_id(const fs::path& folder) {
  return aps_read_json(folder, "config.json")["client_id"].as_text();
}

ApsUsage aps_usage_calls(const fs::path& folder) {
  const std::string month = this_month();
  return {month, calls_in(aps_read_json(folder, kUsage), month)};
}

std::int64_t aps_calls_remaining(const fs::path& folder) {
  return std::max<std::int64_t>(0, kMonthlyCap - aps_usage_calls(folder).calls);
}

bool aps_count_call(const fs::path& folder) {
  // A dozen searches run side by side: looking and counting are one step.
  const FileLock lock(folder / kUsage);
  const ApsUsage usage = aps_usage_calls(folder);
  if (usage.calls >= kMonthlyCap) return false;
  aps_write_json(folder, kUsage, Json::object({{"month", usage.month}, {"calls", usage.calls + 1}}));
  return true;
}

std::vector<std::string> aps_redirect_uris(const HandlerContext& context) {
  std::vector<std::string> uris;
  for (const int port : context.addresses().cloud.signin_ports)
    for (const char* host : {"localhost", "127.0.0.1"})
      uris.push_back(fill("http://{}:{}/fusion-aps/callback", {host, std::to_string(port)}));
  return uris;
}

std::optional<double> seconds_since_change(const fs::path& path) {
  const std::optional<fs::file_time_type> changed = changed_at(path);
  if (!changed) return std::nullopt;
  // The file system's clock is the real one, also when the program's runs faster.
  const double age = std::chrono::duration<double>(fs::file_time_type::clock::now() - *changed).count();
  return age < 0 ? std::nullopt : std::optional(age);
}
