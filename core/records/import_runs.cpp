/*
 * Makes ids for import runs and keeps each run's record in a file named after its id.
 * `latest_import_run` gets the id back from the name of the newest file, ready for
 * `eagle_import_record`. Only the last number given is held in memory, shared by the threads of
 * the process.
 */
#include "core/records/import_runs.h"

#include <algorithm>
#include <atomic>
#include <charconv>

#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "core/system/process.h"

namespace fs = std::filesystem;

namespace {

fs::path records_dir(const fs::path& settings_dir) { return settings_dir / "eagle-imports"; }

// None of these characters separates folders or forms "..", so a path built from such an id stays
// in the records folder.
bool is_run_id(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
}

fs::path record_path(const fs::path& settings_dir, std::string_view run_id) {
  return records_dir(settings_dir) / (std::string(run_id) + ".json");
}

}  // namespace

std::string new_import_run_id() {
  static std::atomic<std::uint64_t> last{0};
  const auto now = static_cast<std::uint64_t>(now_secs() * 1000);
  std::uint64_t before = last, id = 0;
  // With the clock at 5000 and 5000 already given, the next number is 5001. A failed exchange
  // loads the newer value into `before`, and the loop counts on from there.
  do {
    id = std::max(now, before + 1);  // two runs may begin in one millisecond
  } while (!last.compare_exchange_weak(before, id));
  // Within one process this flips the same bits in each number, so different numbers stay
  // different.
  const std::uint64_t process = process_id();
  char text[16];
  return {text, std::to_chars(text, text + sizeof text, id ^ (process << 20), 16).ptr};
}

void eagle_import_record_write(const fs::path& settings_dir, std::string_view run_id, const Json& record) {
  (void)write_file(record_path(settings_dir, run_id), json_text(record));
}

std::optional<Json> eagle_import_record(const fs::path& settings_dir, std::string_view run_id) {
  return is_run_id(run_id) ? read_json_file(record_path(settings_dir, run_id)) : std::nullopt;
}

std::string latest_import_run(const fs::path& settings_dir) {
  fs::file_time_type latest_time = fs::file_time_type::min();
  std::string latest;
  std::error_code error;
  for (fs::directory_iterator it(records_dir(settings_dir), error), end; !error && it != end; it.increment(error)) {
    const std::optional<fs::file_time_type> written = changed_at(it->path());
    // On equal times, the entry listed later wins.
    if (!written || it->path().extension() != ".json" || *written < latest_time) continue;
    latest_time = *written;
    latest = it->path().stem().string();
  }
  return latest;
}
