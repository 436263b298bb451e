/*
 * Turns measured durations into estimates. A recorded duration becomes a sample in the settings
 * folder's book, under an entry named by key and variant; estimates load the book anew and take
 * percentiles of the samples kept there. Recording goes through update_json_file, whose lock
 * covers reading and writing, while the statistics work on a book already in memory. Verbs are
 * also written to a log of lines, which is cut down when it has grown too large.
 */
#include "core/records/timings.h"

#include <algorithm>
#include <cmath>

#include "core/base/numbers.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr const char* kBook = "timings.json";
constexpr const char* kVerbTimes = "verb-times.jsonl";
constexpr std::size_t kMostVerbTimes = 2 << 20;  // some 20,000 verbs
constexpr std::size_t kSamplesKept = 10;
constexpr double kLongestSample = 7200;

std::string entry_name(std::string_view key, std::string_view variant) {
  return std::string(key) + "|" + std::string(variant);
}

// Skips samples that aren't numbers, since the book is a file that can hold anything, and sorts
// the rest, because percentile picks by position.
Json sample_stats(const Json& entry) {
  std::vector<double> samples;
  for (const Json& sample : entry["samples"].items())
    if (sample.is_number()) samples.push_back(sample.as_double());
  std::stable_sort(samples.begin(), samples.end());
  return Json::object(
      {{"p50", percentile(samples, 0.5)}, {"p90", percentile(samples, 0.9)}, {"count", samples.size()}});
}

}  // namespace

// With ten samples p50 lies at 0.5 × 9 = 4.5, which goes to the even 4 and so to the fifth
// smallest; p90 lies at 8.1 and gives the ninth. Of two samples p50 is the smaller.
std::optional<double> percentile(const std::vector<double>& sorted, double q) {
  if (sorted.empty()) return std::nullopt;
  const double last = static_cast<double>(sorted.size() - 1);
  return sorted[static_cast<std::size_t>(std::clamp(round_half_even(q * last), 0.0, last))];
}

Json timing_stats(const Json& book, std::string_view key, std::string_view variant) {
  return sample_stats(book[entry_name(key, variant)]);
}

Json timing_entry_stats(const Json& book) {
  Json out = Json::object();
  for (const auto& [name, entry] : book.members()) {
    Json stats = sample_stats(entry);
    if (stats["count"].as_int() == 0) continue;
    stats.set("lastAt", entry["lastAt"]);
    // Splits at the first bar, so "launch|cold" becomes variant "cold" of "launch"; a name without
    // a bar gets the empty variant.
    const std::size_t bar = name.find('|');
    out.member(name.substr(0, bar)).set(bar == std::string::npos ? "" : name.substr(bar + 1), std::move(stats));
  }
  return out;
}

Json timings_load(const std::filesystem::path& settings_dir) {
  const auto book = read_json_file(settings_dir / kBook);
  return book && book->is_object() ? *book : Json::object();
}

void timing_record(const std::filesystem::path& settings_dir, std::string_view key, double seconds,
                   std::string_view variant) {
  // Written as a negation so that NaN, which fails both comparisons, is dropped too.
  if (!(seconds >= 0 && seconds <= kLongestSample)) return;
  const auto add_sample = [&](Json& book) {
    Json& entry = book.member(entry_name(key, variant));
    Json::Array& samples = entry.member("samples").mutable_items();
    // Goes first, so that the limit of ten counts numbers only; after that the oldest leave from
    // the front.
    std::erase_if(samples, [](const Json& sample) { return !sample.is_number(); });
    samples.push_back(round_to(seconds, 1));
    if (samples.size() > kSamplesKept) samples.erase(samples.begin(), samples.end() - kSamplesKept);
    entry.set("lastAt", now_secs());
  };
  (void)update_json_file(settings_dir / kBook, add_sample, true);  // an estimate less is no failure
}

std::pair<double, std::string> timing_estimate_or(const std::filesystem::path& settings_dir, std::string_view key,
                                                  double fallback) {
  const Json stats = timing_stats(timings_load(settings_dir), key, "any");
  const double median = stats["p50"].as_double();
  // A median of 0 counts as unknown: a lone sample of 0.04 seconds is kept as 0.0 and leads to the
  // fallback.
  if (!(median > 0)) return {fallback, "typical"};
  return {median, stats["count"].as_int() > 1 ? "measured" : "typical"};
}

std::optional<double> timing_eta_known(const std::filesystem::path& settings_dir, std::string_view key) {
  const double median = timing_stats(timings_load(settings_dir), key, "any")["p50"].as_double();
  return median > 0 ? std::optional(median) : std::nullopt;
}

void verb_time_record(const std::filesystem::path& settings_dir, std::string_view name, double seconds, bool ok) {
  const double now = now_secs();
  const Json line = Json::object({{"at", local_time_text(now, "%Y-%m-%d %H:%M:%S")},
                                  {"epoch", round_to(now, 1)},
                                  {"verb", name},
                                  {"seconds", round_to(seconds, 3)},
                                  {"ok", ok}});
  const std::filesystem::path times = settings_dir / kVerbTimes;
  (void)append_line(times, json_text(line));
  std::error_code error;
  // Past 2 MiB the log shrinks to its last 1 MiB, so that many verbs fit in before the next
  // rewrite.
  if (const auto size = std::filesystem::file_size(times, error); !error && size > kMostVerbTimes)
    (void)write_file(times, read_file_tail(times, kMostVerbTimes / 2).text);
  // The sample is taken whether or not the verb succeeded; one above 7200 seconds stands in the
  // log only.
  timing_record(settings_dir, "verb:" + std::string(name), seconds);
}
