// The end of a tour that reached its first beat.

#include "bridge/common/leftover_documents.h"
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

struct Ending {
  std::string caption;
  int caption_milliseconds;
  const char* label;     // in the record
  const char* narrated;  // in the sentence for the caller to say
};

/// `beats` says how many went well: "7 of 8 beats".
Ending ending_of(TourOutcome outcome, const std::string& beats) {
  switch (outcome) {
    case TourOutcome::complete:
      return {fill("Fusion tour done: {}, from symbol to 3D board to cloud search", {beats}), 8000, "Tour complete",
              "complete"};
    case TourOutcome::failed:
      return {"Fusion tour stopped: the sample library did not open", 6000,
              "Tour failed: the sample library did not open", "stopped"};
    case TourOutcome::stopped: return {"Fusion tour stopped", 4000, "Tour stopped", "stopped"};
  }
  return {};
}

/// The keys of the beats that were played and failed.
Json failed_steps(const TourRun& run) {
  Json keys = Json::array();
  for (const Json& step : run.steps)
    if (!step["ok"].is_true()) keys.push_back(step["step"]);
  return keys;
}

void sum_up(TourRun& run, TourOutcome outcome) {
  const bool stopped = outcome == TourOutcome::stopped;
  const Json failed_beats = failed_steps(run);
  const std::size_t opened = run.steps.size() - failed_beats.size();
  const std::string beats = fill("{} of {} beats", {std::to_string(opened), std::to_string(kTourBeats.size())});
  const Ending ending = ending_of(outcome, beats);
  if (outcome == TourOutcome::complete) narrate_beat(run.tour, "done");
  tour_closing_caption(run.tour, ending.caption, ending.caption_milliseconds);

  run.tour.closing = true;
  tour_record_set(
      run.tour,
      {{"done", true},
       {"exited", stopped},
       {"failed", !stopped && opened < kTourBeats.size()},  // also when all beats were played, but one of them failed
       {"percent", 100},
       {"windowsRestored", nullptr},
       {"tourDocsClosed", kClosing},
       {"elapsedSec", whole_seconds_since(run.started_at)},
       {"step", "done"},
       {"stepLabel", ending.label},
       {"result", Json::object({{"openedBeats", opened},
                                {"totalBeats", kTourBeats.size()},
                                {"exited", stopped},
                                {"bound3d", run.chip_bound},
                                {"failedSteps", failed_beats}})},
       {"narrate", fill("Fusion tour {}: {} across the electronics library, the 3D chip and a generated board.",
                        {ending.narrated, beats})}});
}

/// Closes the tour's documents and gives the user their window back. Answers what the record says of it.
Json tour_cleanup_keys(TourRun& run, TourOutcome outcome) {
  const double started = now_secs();
  const std::vector<std::string> closed = close_leftovers(run.context);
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
  // The file first: the next tour may take this one's place as soon as it is closed.
  tour_snapshot_write(run.context.settings_dir(), tour_record_get(tour).merge(cleanup));
  tour_closed(tour, cleanup);
}
