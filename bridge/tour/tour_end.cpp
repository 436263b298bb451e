#include <algorithm>
#include <cstdint>

#include "bridge/packages3d/scratch_documents.h"
#include "bridge/show/tour_snapshots.h"
#include "bridge/tour/captions.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour_run.h"
#include "bridge/tour/voice.h"
#include "core/base/text.h"
#include "core/desktop/banner.h"
#include "core/desktop/opened_by_work.h"
#include "core/system/clock.h"

namespace {

std::int64_t whole_seconds_since(double at) { return static_cast<std::int64_t>(now_secs() - at); }

/// The keys of the beats that were played and didn't open.
Json failed_steps(const TourRun& run) {
  Json keys = Json::array();
  for (const Json& step : run.steps)
    if (!step["ok"].is_true()) keys.push_back(step["step"]);
  return keys;
}

void tell_audience(Tour& tour, TourOutcome outcome, const std::string& beats) {
  switch (outcome) {
    case TourOutcome::complete:
      narrate_beat(tour, "done");
      return tour_closing_caption(tour, fill("Fusion tour done: {}, from symbol to 3D board to cloud search", {beats}),
                                  8000);
    case TourOutcome::failed:
      return tour_closing_caption(tour, "Fusion tour stopped: the sample library did not open", 6000);
    case TourOutcome::stopped: return tour_closing_caption(tour, "Fusion tour stopped", 4000);
  }
}

const char* final_label(TourOutcome outcome) {
  switch (outcome) {
    case TourOutcome::complete: return "Tour complete";
    case TourOutcome::failed: return "Tour failed: the sample library did not open";
    default: return "Tour stopped";
  }
}

void sum_up(TourRun& run, TourOutcome outcome) {
  const bool stopped = outcome == TourOutcome::stopped;
  const Json failed = failed_steps(run);
  const std::size_t opened = run.steps.size() - failed.size();
  const std::string beats = fill("{} of {} beats", {std::to_string(opened), std::to_string(tour_beats.size())});
  tell_audience(run.tour, outcome, beats);
  tour_record_set(
      run.tour,
      {{"done", true},
       {"exited", stopped},
       {"failed", !stopped && opened < tour_beats.size()},
       {"percent", 100},
       {"windowsRestored", nullptr},
       {"tourDocsClosed", kClosing},
       {"elapsedSec", whole_seconds_since(run.started_at)},
       {"step", "done"},
       {"stepLabel", final_label(outcome)},
       {"result", Json::object({{"openedBeats", opened},
                                {"totalBeats", tour_beats.size()},
                                {"exited", stopped},
                                {"bound3d", run.chip_bound},
                                {"failedSteps", failed}})},
       {"narrate", fill("Fusion tour {}: {} across the electronics library, the 3D chip and a generated board.",
                        {outcome == TourOutcome::complete ? "complete" : "stopped", beats})}});
}

/// Tidies up, and answers what the record says of it.
Json tour_cleanup_keys(TourRun& run, TourOutcome outcome) {
  const double started = now_secs();
  const std::vector<std::string> closed = close_leftovers(run.context, is_opened_here);
  const int restored = restore_fusion_windows(run.context, outcome == TourOutcome::stopped ? "stop" : "end");
  palette_banner_hide(run.context);
  return Json::object(
      {{"tourDocsClosed", closed}, {"closeSec", whole_seconds_since(started)}, {"windowsRestored", restored}});
}

}  // namespace

void tour_end(TourRun& run, TourOutcome outcome) {
  Tour& tour = run.tour;
  tour.filler_window = false;
  tour.tearing_down = true;
  tour_event(tour, "tour-end", Json::object({{"exited", outcome == TourOutcome::stopped}}));
  narration_stop();
  tour_panel_hide(tour);
  sum_up(run, outcome);
  tour_snapshot_write(run.context.settings_dir(), tour_record_get(tour));

  const Json cleanup = tour_cleanup_keys(run, outcome);
  tour_panel_await_hiding(tour);
  // The file first: once the record says that all is closed, the next tour may take its place.
  tour_snapshot_write(run.context.settings_dir(), tour_record_get(tour).merge(cleanup));
  const std::lock_guard lock(tour.mutex);
  tour.record.merge(cleanup);
}
