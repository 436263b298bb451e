/*
 * Judges a launch by setting the time gone against measured launches, with fixed values where
 * there are none. Callers get this as sentences and progress replies, while the taskbar button is
 * served by a background thread that polls the add-in until it answers or a deadline passes. A
 * flag in the shared lifecycle state keeps that thread single. The thread and wait_for_launch work
 * out their deadline in the same way, from the noted start and the median of cold launches.
 */
#include "core/lifecycle/launch_progress.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <vector>

#include "core/background.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/taskbar.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/state.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kTypicalLaunchSeconds = 150;  // for a cold launch, until one was measured
constexpr double kShortestLimit = 180;

double expected_launch_seconds(const std::filesystem::path& settings_dir) {
  const double median = cold_launch_stats(settings_dir)["p50"].as_double();
  return median > 0 ? median : kTypicalLaunchSeconds;
}

struct LaunchTimes {
  double started_at, expected_seconds, deadline;
};

LaunchTimes times_of_launch(HandlerContext& context) {
  const Json noted = prefs_get(context.settings_dir(), "launchStartedAt").value_or(Json());
  // Without a noted start the launch counts as beginning now.
  const double started_at = noted.as_double(now_secs());
  const double expected = expected_launch_seconds(context.settings_dir());
  // With the typical 150 seconds the deadline lies 420 seconds after the start, with a measured
  // median of 50 it lies 220 after.
  return {started_at, expected, started_at + 2 * expected + 120};
}

void follow_launch(HandlerContext& context) {
  const LaunchTimes launch = times_of_launch(context);
  while (now_secs() < launch.deadline) {
    if (addin_app_state_quick(context)) {
      // The full bar stands for a second before show_launch_progress clears it.
      taskbar_progress(context, "normal", 100);
      sleep_secs(1);
      return;
    }
    const double share = (now_secs() - launch.started_at) / launch.expected_seconds;
    // Reaches 95 at the expected time and stays there: of 150 expected seconds, 75 give 47.5 and
    // 300 still give 95.
    taskbar_progress(context, "normal", std::min(share * 95, 95.0));
    sleep_secs(2);
  }
  taskbar_progress(context, "error", 100);
  sleep_secs(1.5);
}

}  // namespace

Json cold_launch_stats(const std::filesystem::path& settings_dir) {
  return timing_stats(timings_load(settings_dir), "launch", "cold");
}

Json launch_timing_stats(const std::filesystem::path& settings_dir) {
  return timing_entry_stats(timings_load(settings_dir))["launch"];
}

std::optional<std::string> launch_time_sentence(const std::filesystem::path& settings_dir) {
  const Json stats = launch_timing_stats(settings_dir);
  std::vector<std::string> kinds;
  // A kind that was never measured has no numeric median and is left out. Fractions are cut off,
  // so 48.9 reads 48s.
  for (const char* kind : {"cold", "warm"})
    if (const Json median = stats[kind]["p50"]; median.is_number())
      kinds.push_back(fill("{} {}s", {kind, std::to_string(static_cast<long long>(median.as_double()))}));
  if (kinds.empty()) return std::nullopt;
  return fill("on this machine Fusion starts in {} (measured)", {join(kinds, ", ")});
}

// A p90 of 70 seconds would give 140 and is raised to 180; one of 120 gives 240.
double longest_launch(const Json& stats) { return std::max(2 * stats["p90"].as_double(), kShortestLimit); }

// Up to the estimate the percentage rises evenly to 80, after it ever more slowly. With an
// estimate of 100 seconds, 50 gone give 40 percent; 200 gone give 80 + 15 * 100 / 200 = 87.5,
// shown as 87.
Json launch_progress(const Json& stats, double started_at, double now, std::string_view step_label) {
  const double elapsed = std::max(now - started_at, 0.0);
  const double median = stats["p50"].as_double();
  const std::int64_t count = stats["count"].as_int();
  const bool known = count >= 1 && median > 0;
  double estimate = known ? median : kTypicalLaunchSeconds;
  // A single measurement already sets the estimate, but it takes two to call it measured.
  const char* confidence = known && count >= 2 ? "measured" : "typical";
  double percent = 80 * elapsed / estimate;
  const bool overdue = elapsed > estimate;
  if (overdue) {
    // Creeps on towards 95, so that the bar never stands still and never claims to be done.
    percent = 80 + 15 * (elapsed - estimate) / elapsed;
    confidence = elapsed > 2 * estimate ? "unknown" : "typical";
    // Keeps the estimate ahead of the clock, so that some time is left to go: after 200 seconds it
    // becomes 250, with 50 left. It must follow the choice of confidence, which needs the old
    // estimate.
    estimate = 1.25 * elapsed;
  }
  const auto whole = [](double seconds) { return static_cast<std::int64_t>(std::round(seconds)); };
  return Json::object({{"phase", "launch"},
                       {"stepLabel", step_label},
                       {"percent", std::clamp<std::int64_t>(static_cast<std::int64_t>(percent), 0, 99)},
                       {"elapsedSec", whole(elapsed)},
                       {"estimatedSec", whole(estimate)},
                       {"etaSec", std::max<std::int64_t>(whole(estimate - elapsed), 0)},
                       {"confidence", confidence},
                       {"startKind", "cold"},
                       {"overdue", overdue}});
}

Json launch_done_progress(double started_at, std::string_view step_label, std::string_view start_kind) {
  const double elapsed = std::max(now_secs() - started_at, 0.0);
  const auto seconds = static_cast<long long>(round_to(elapsed, 0));
  return Json::object(
      {{"phase", "launch"},
       {"stepLabel", step_label},
       {"percent", 100},
       {"elapsedSec", seconds},
       {"estimatedSec", seconds},
       {"etaSec", 0},
       {"confidence", "measured"},
       {"startKind", start_kind},
       {"failed", false},
       {"measured",
        Json::object({{"phase", "launch"}, {"seconds", round_to(elapsed, 1)}, {"startKind", start_kind}})}});
}

std::optional<double> fusion_starting_since(HandlerContext& context) {
  const auto started_at = context.host().fusion_started_at();
  if (!started_at) return std::nullopt;
  const std::chrono::duration<double> real_age = std::filesystem::file_time_type::clock::now() - *started_at;
  // The file clock counts real time, so the age is converted to the program's own seconds before
  // it is compared or taken from now_secs.
  const double age = real_age.count() / real_seconds(1);
  return age < longest_launch(cold_launch_stats(context.settings_dir())) ? std::optional(now_secs() - age)
                                                                         : std::nullopt;
}

void wait_for_launch(HandlerContext& context) {
  const double deadline = times_of_launch(context).deadline;
  while (now_secs() < deadline && !addin_app_state_quick(context)) sleep_secs(2);
}

void show_launch_progress(HandlerContext& context) {
  // The flag is read and set in one step, so of two callers at the same moment only one starts the
  // thread.
  if (context.program().lifecycle->showing_launch.exchange(true)) return;
  // The thread owns a copy of the context, as the caller's may be gone long before the launch is
  // over.
  in_background("launch progress", [own = context]() mutable {
    follow_launch(own);
    // Cleared before the flag is released; the other way round, this could wipe out the bar of a
    // thread that has just begun.
    taskbar_progress(own, "none");
    own.program().lifecycle->showing_launch = false;
  });
}
