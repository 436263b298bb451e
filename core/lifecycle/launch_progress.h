// How far a launch of Fusion is, for answers and for its taskbar button.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// {p50, p90, count} of the cold launches on this machine.
Json cold_launch_stats(const std::filesystem::path& settings_dir);
/// {"cold": {p50, p90, count, lastAt}, "warm": ...}; null without earlier launches.
Json launch_timing_stats(const std::filesystem::path& settings_dir);
/// "on this machine Fusion starts in cold 48s, warm 3s (measured)"
std::optional<std::string> launch_time_sentence(const std::filesystem::path& settings_dir);

/// After how many seconds something is wrong with a launch, from the statistics of earlier ones.
double longest_launch(const Json& stats);
/// How far a launch is: percent, time gone and to go, from the statistics of earlier ones.
Json launch_progress(const Json& stats, double started_at, double now, std::string_view step_label);
/// The same for a start that is done.
Json launch_done_progress(double started_at, std::string_view step_label, std::string_view start_kind);

/// When the running Fusion started, as long as its add-in may still be loading;
/// nothing when it should be there by now.
std::optional<double> fusion_starting_since(HandlerContext& context);

/// Waits until the add-in answers or the launch under way is overdue.
void wait_for_launch(HandlerContext& context);
/// Shows the progress of the launch under way on Fusion's taskbar button, on a
/// thread of its own, until the add-in answers or the launch is overdue. Only one at a time.
void show_launch_progress(HandlerContext& context);
