/*
 * Keeps the month's count of cloud requests in usage.json and refuses more once kMonthlyCap is
 * reached; a count stored under another month reads as zero, so a new month needs no reset.
 */
#include "core/cloud/usage.h"

#include <algorithm>
#include <string_view>

#include "core/cloud/account.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kUsage = "usage.json";

std::string this_month() { return utc_time_text(static_cast<double>(unix_now()), "%Y-%m"); }

std::int64_t calls_in(const Json& usage, const std::string& month) {
  return usage["month"] == Json(month) ? std::max<std::int64_t>(0, usage["calls"].as_int()) : 0;
}

}  // namespace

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
  // At the cap nothing is written: the caller that finds 49999 stores 50000 and gets true, the
  // next one finds 50000 and gets false.
  if (usage.calls >= kMonthlyCap) return false;
  aps_write_json(folder, kUsage, Json::object({{"month", usage.month}, {"calls", usage.calls + 1}}));
  return true;
}
