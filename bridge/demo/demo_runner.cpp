// The thread of a step-list tour.

#include <exception>

#include "bridge/common/leftover_documents.h"
#include "bridge/demo/closing_words.h"
#include "bridge/demo/demo_panel.h"
#include "bridge/demo/steps.h"
#include "bridge/show/tour_snapshots.h"
#include "core/base/text.h"
#include "core/desktop/opened_by_work.h"
#include "core/log.h"
#include "os-win/os_host.h"

namespace {

constexpr std::uint64_t kClosingCaptionSeconds = 20;
constexpr std::size_t kErrorChars = 300, kNarratedErrorChars = 120;

void record_success(const DemoRun& run) {
  if (run.options.captions) demo_caption_show(run.context.caller(), demo_closing_caption(run), kClosingCaptionSeconds);
  run.record({{"done", true},
              {"percent", 100},
              {"step", "done"},
              {"stepLabel", "Tour complete"},
              {"narrate", demo_closing_narration(run)},
              {"elapsedSec", run.elapsed_seconds()}});
}

// The failed step is the one that the record names at this moment, so this must run before
// anything else is written to "step".
void record_failure(const DemoRun& run, const std::string& error) {
  run.append("failedSteps", run.recorded("step"));
  const std::string narrate = fill("Fusion tour stopped at '{}': {}",
                                   {run.recorded("stepLabel").as_text(), first_chars(error, kNarratedErrorChars)});
  run.record({{"failed", true},
              {"done", true},
              {"error", first_chars(error, kErrorChars)},
              {"narrate", narrate},
              {"elapsedSec", run.elapsed_seconds()}});
}

// The panel is declared after the work and so goes first when the function ends, by an exception
// as well. Until then the remote stays up, even while the documents are being closed.
void show_and_tidy_up(DemoRun& run) {
  const Work work(run.context);
  // The time asked for is the plan's estimate and a minute more: 369 seconds make 429.
  if (!run.options.foreground)
    run.context.host().keep_fusion_in_background(static_cast<double>(demo_plan_seconds(run.plan)) + 60, false);
  std::optional<DemoPanel> panel;
  // Built in place, because a panel with its thread and atomic can be neither copied nor moved.
  if (run.options.remote) panel.emplace(run);
  if (const auto error = demo_run_steps(run, demo_step_work, panel ? &*panel : nullptr))
    record_failure(run, *error);
  else
    record_success(run);
  run.record({{"tourDocsClosed", close_leftovers(run.context)}});
}

}  // namespace

void demo_tour_runner(DemoRun run) {
  try {
    show_and_tidy_up(run);
  } catch (const std::exception& error) {
    log_line(fill("{} failed inside the program: {}", {run.demo_id, error.what()}));
    // An exception can still come after the result is stored, while the documents are closed. That
    // result then stands; otherwise a completed tour would turn into a failed one with "done" as
    // its failed step.
    if (!run.recorded("done").is_true()) record_failure(run, error.what());
  }
  if (run.options.captions) demo_caption_hide(run.context.caller());
  // Taken from the registry at the very end, so that the snapshot holds the result and the closed
  // documents, after a failure too.
  if (const auto record = demo_registry_get(run.demo_id)) tour_snapshot_write(run.context.settings_dir(), *record);
}
