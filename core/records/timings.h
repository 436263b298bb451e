// timings.json holds the last ten durations of everything that is worth an
// estimate; verb-times.jsonl every verb's duration.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"

// Statistics of the book: pure functions.

/// The sample at q × (n - 1), ties to even; no interpolation. Nothing for no samples.
std::optional<double> percentile(const std::vector<double>& sorted, double q);
/// {p50, p90, count} of one entry; {null, null, 0} when it has no samples.
Json timing_stats(const Json& book, std::string_view key, std::string_view variant);
/// {key: {variant: {p50, p90, count, lastAt}}} of every entry with samples.
Json timing_entry_stats(const Json& book);

// The file.

/// {"launch|cold": {"samples": [seconds], "lastAt": …}}; {} when unreadable.
Json timings_load(const std::filesystem::path& settings_dir);
/// Keeps a sample between 0 and 7200 seconds, rounded to tenths.
void timing_record(const std::filesystem::path& settings_dir, std::string_view key, double seconds,
                   std::string_view variant = "any");
/// The median with "measured" (two samples or more) or "typical" (one); the fallback with "typical".
std::pair<double, std::string> timing_estimate_or(const std::filesystem::path& settings_dir, std::string_view key,
                                                  double fallback);
/// The median, only when there are samples and it is above 0.
std::optional<double> timing_eta_known(const std::filesystem::path& settings_dir, std::string_view key);

/// One line in verb-times.jsonl, and a sample under "verb:NAME".
void verb_time_record(const std::filesystem::path& settings_dir, std::string_view name, double seconds, bool ok);
