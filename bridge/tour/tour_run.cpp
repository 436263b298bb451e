#include "bridge/tour/tour_run.h"

#include <thread>

#include "bridge/tour/interrupted_tour.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour_addin.h"
#include "bridge/tour/voice.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/desktop/opened_by_work.h"
#include "core/system/clock.h"

namespace {

void tour_run(TourRun& run) {
  const std::string problem = tour_set_up(run);
  if (problem.empty()) return tour_end(run, play_beats(run));
  restore_fusion_windows(run.context, "end");
  tour_record_set(
      run.tour,
      {{"done", true}, {"failed", true}, {"error", problem}, {"stepLabel", "Tour failed: no sample library"}});
}

void clean_up_after_failure(TourRun& run) {
  if (tour_is_running(run.tour)) {
    run.tour.closing = true;
    tour_record_set(run.tour, {{"done", true},
                               {"failed", true},
                               {"error", "the tour thread ended unexpectedly"},
                               {"tourDocsClosed", kClosing}});
  }
  narration_end(run.tour);
  tour_panel_hide(run.tour);
  restore_fusion_windows(run.context, "end");
}

}  // namespace

TourDesign tour_design(const Json& args) { return {text_arg(args, "board", "BQ25792"), arg_str(args, "boardUrn")}; }

TourRun::TourRun(const std::shared_ptr<Tour>& tour, const TourDesign& design)
    : tour(*tour), context(tour_context(tour)), started_at(now_secs()), design(design) {}

void Beat::conclude(const Json& answer) {
  step.set("ok", answer["success"].is_true());
  step.set("error", answer["error"]);
}

void tour_supervisor(const std::shared_ptr<Tour>& tour, const TourDesign& design) {
  TourRun run(tour, design);
  // All tours are one piece of work, so that each can close what an earlier one had to leave open.
  const Work work(run.context, kTourId);
  std::jthread narrator;  // ends with the record's `done`
  const bool ended_well = survives("tour", [&] {
    narrator = std::jthread([&] { survives("tour's narrator", [&] { busy_narrator(*tour); }); });
    tour_run(run);
  });
  if (!ended_well) survives("tour's clean-up", [&] { clean_up_after_failure(run); });
  tour_panel_await_hiding(*tour);
  // Still so after a failure, and after a stop before the first beat.
  if (tour->closing) tour_closed(*tour, Json::object({{"tourDocsClosed", Json::array()}}));
  forget_running_tour(run.context);
}
