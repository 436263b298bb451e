#include "core/records/ledger.h"

#include "core/base/numbers.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/process.h"

namespace {

constexpr const char* kFile = "actions.jsonl";

}  // namespace

void ledger_append(const std::filesystem::path& settings_dir, std::string_view action, const Json& extra) {
  const double now = now_secs();
  Json line = Json::object({{"at", local_time_text(now, "%Y-%m-%d %H:%M:%S")},
                            {"epoch", round_to(now, 1)},
                            {"action", action},
                            {"pid", static_cast<std::int64_t>(process_id())}});
  line.merge(extra);
  (void)append_line(settings_dir / kFile, json_text(line));
}

std::vector<Json> ledger_since(const std::filesystem::path& settings_dir, double since, std::size_t max_bytes) {
  std::vector<Json> entries;
  const FileText file = read_file_tail(settings_dir / kFile, max_bytes);
  for (std::size_t start = 0; start < file.text.size();) {
    const std::size_t end = std::min(file.text.find('\n', start), file.text.size());
    auto entry = parse_json(std::string_view(file.text).substr(start, end - start));
    if (entry && (*entry)["epoch"].is_number() && (*entry)["epoch"].as_double() >= since)
      entries.push_back(std::move(*entry));
    start = end + 1;
  }
  return entries;
}
