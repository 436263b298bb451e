/*
 * Writes actions as JSON lines and reads the recent ones back. The two halves meet in `epoch`:
 * appending notes it as a number, and `ledger_since` filters by it.
 */
#include "core/records/ledger.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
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
  // Merged last, so a member of `extra` replaces one of the same name above.
  line.merge(extra);
  (void)append_line(settings_dir / kFile, json_text(line));
}

std::vector<Json> ledger_since(const std::filesystem::path& settings_dir, double since, std::size_t max_bytes) {
  std::vector<Json> entries;
  for (const std::string& line : split_lines(read_file_tail(settings_dir / kFile, max_bytes).text)) {
    // The tail may begin inside a line. What doesn't parse is skipped, and so is an entry without
    // a numeric `epoch`.
    std::optional<Json> entry = parse_json(line);
    if (entry && (*entry)["epoch"].is_number() && (*entry)["epoch"].as_double() >= since)
      entries.push_back(std::move(*entry));
  }
  return entries;
}
