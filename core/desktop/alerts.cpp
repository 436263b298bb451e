/*
 * Collects alert entries from the ends of the .log files in Fusion's log folders and returns those
 * of the last since_seconds in order of time. A line is judged by the stamp at its start, and what
 * follows the marker becomes the alert's text.
 */
#include "core/desktop/alerts.h"

#include <algorithm>
#include <filesystem>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kAlertEntry = "New Alert message";
/// Alerts of the last minutes stand near the end of a log that may be very long.
constexpr std::size_t kLogTail = 8 << 20;
constexpr std::size_t kStampLength = 15;  // 20261226T091635

std::string text_after_marker(std::string_view line) {
  std::string_view text = line.substr(line.find(kAlertEntry) + kAlertEntry.size());
  while (text.starts_with(':') || text.starts_with(' ') || text.starts_with('=')) text.remove_prefix(1);
  return std::string(trim(text));
}

}  // namespace

Json handle_alerts(OsHost& host, double since_seconds) {
  // Stamps of fixed width with the year first sort as text in order of time, so no line's stamp
  // has to be parsed: 20261226T091635 comes after 20261226T091600.
  const std::string oldest = local_time_text(now_secs() - since_seconds, "%Y%m%dT%H%M%S");
  Json::Array alerts;
  for (const fs::path& dir : host.fusion_log_dirs()) {
    // With an error code, a folder that can't be opened yields no entries instead of an exception.
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(dir, error)) {
      if (entry.path().extension() != ".log") continue;
      for (const std::string& line : split_lines(read_file_tail(entry.path(), kLogTail).text))
        if (contains(line, kAlertEntry) && line.substr(0, kStampLength) >= oldest)
          alerts.push_back(Json::object({{"at", line.substr(0, kStampLength)}, {"text", text_after_marker(line)}}));
    }
  }
  std::stable_sort(alerts.begin(), alerts.end(),
                   [](const Json& a, const Json& b) { return a["at"].as_text() < b["at"].as_text(); });
  return Json::object({{"success", true}, {"alerts", alerts}});
}
