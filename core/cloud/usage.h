// How many requests the program has sent to Autodesk's cloud this month.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

/// The program never causes cost: it uses free services only, and this often a month.
inline constexpr std::int64_t kMonthlyCap = 50000;

struct ApsUsage {
  std::string month;  // "2026-03", in UTC
  std::int64_t calls = 0;
};

ApsUsage aps_usage_calls(const std::filesystem::path& folder);
std::int64_t aps_calls_remaining(const std::filesystem::path& folder);
/// Counts one request before it is sent; false when this month's are used up.
bool aps_count_call(const std::filesystem::path& folder);
