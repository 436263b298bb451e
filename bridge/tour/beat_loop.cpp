// The frame around every beat. A beat that fails is narrated as failed and the tour
// moves on; only without the library can nothing else be shown.

#include <algorithm>

#include "bridge/show/view.h"
#include "bridge/tour/captions.h"
#include "bridge/tour/gestures.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/remote_presses.h"
#include "bridge/tour/tour_run.h"
#include "bridge/tour/voice.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

// Plays the planned beats in order and reports each one through captions, events and the tour's
// record. Between beats play_beats asks the panel for a press, waits out a pause and hands over to
// play_beat, which does the work, has the view checked and moved, narrates a failure, stores the
// step and idles until the voice is done. The length of run.steps is the position in the tour:
// storing a step moves on, shortening the list goes back.
constexpr std::size_t kLongestFailureText = 80;
constexpr double kFailureStaysSeconds = 3;
constexpr double kLongestIdleSeconds = 40;
// The eight beats are planned at 390 seconds. After seven of them 382 * 100 / 390 gives 97, which
// is capped to 95.
constexpr int kHighestPercentBeforeEnd = 95;

/// The action that ends the pause.
std::string wait_while_paused(TourRun& run) {
  Tour& tour = run.tour;
  narration_stop();
  tour.tour_paused = true;
  tour_event(tour, "paused");
  // Before the first step is stored the panel is still given 1 here; after three steps it is given
  // 3.
  tour_panel_show(tour, std::max<std::size_t>(run.steps.size(), 1), "paused");
  tour_caption(tour, "Fusion tour paused", 300000);
  tour_record_set(tour, {{"paused", true}});
  if (!tour.stop_requested) tour_record_set(tour, {{"stepLabel", "Paused"}});
  std::optional<std::string> action;
  // No press and a repeated "pause" both keep waiting. Another action ends the pause and goes back
  // to play_beats, so "prev" works from a pause too.
  while (!action || action == "pause") {
    sleep_secs(1);
    action = tour_panel_poll(tour);
  }
  tour.tour_paused = false;
  tour_event(tour, "resumed");
  tour_record_set(tour, {{"paused", false}});
  return *action;
}

// Percent and remaining time come from the planned seconds, not from the clock: after the first
// two beats 44 of 390 are done, which shows 11 percent and 346 seconds to go.
void tour_progress(TourRun& run) {
  const int planned = planned_seconds(), done = planned_seconds(run.steps.size());
  tour_record_set(run.tour, {{"percent", std::min(done * 100 / planned, kHighestPercentBeforeEnd)},
                             {"elapsedSec", whole_seconds_since(run.started_at)},
                             {"etaSec", planned - done}});
}

// Needs fewer stored steps than planned beats, as the loop in play_beats ensures. The step starts
// with `ok` false, so a beat that returns early counts as failed.
Beat begin_beat(TourRun& run, std::string_view panel_state) {
  const std::size_t number = run.steps.size() + 1;
  const PlannedBeat& plan = kTourBeats[number - 1];
  tour_record_set(run.tour, {{"step", plan.key}, {"stepLabel", plan.title}, {"beatIndex", number}});
  tour_progress(run);
  tour_panel_show(run.tour, number - 1, panel_state);
  // Lets the narrator that runs beside the tour fill silences, until play_beat or the narrator
  // itself clears the flag.
  run.tour.filler_window = true;
  run.context.forget_fusion_pids();  // it may have been started since the last beat
  tour_event(run.tour, "beat-start", Json::object({{"index", number}, {"key", plan.key}}));
  tour_event(run.tour, "part-a", Json::object({{"key", plan.key}}));
  return {plan, number, Json::object({{"step", plan.key}, {"label", plan.title}, {"ok", false}})};
}

/// Short enough for a caption.
std::string first_sentence(std::string_view error) {
  std::string_view text = trim(error);
  // Cuts at a full stop followed by a space, so "Timed out. Try again." becomes "Timed out", while
  // the dot in "3.5 mm" cuts nothing.
  text = text.substr(0, text.find(". "));
  while (text.ends_with('.')) text.remove_suffix(1);
  // A longer text keeps 77 characters, less trailing blanks, so that with the three dots it stays
  // within 80.
  if (char_count(text) <= kLongestFailureText) return std::string(text);
  return std::string(trim_end(first_chars(text, kLongestFailureText - 3))) + "...";
}

// Must run before record_step, so that the stored step carries the failure. If the work itself
// failed, its full error stays in the step and `why` is the shortened form.
void narrate_failure(Tour& tour, Beat& beat, const std::string& why) {
  if (beat.ok()) {  // it opened, but nobody saw it
    beat.step.set("ok", false);
    beat.step.set("error", why);
  }
  narration_end(tour);
  tour_caption(tour,
               fill("Fusion tour {}/{}: {} - this step failed ({}); moving on",
                    {std::to_string(beat.number), std::to_string(kTourBeats.size()), beat.plan.title, why}),
               6000);
  beat.step.set("failedNarration", true);
  tour_event(tour, "beat-failed", Json::object({{"key", beat.plan.key}, {"why", why}}));
  for (const double until = now_secs() + kFailureStaysSeconds; now_secs() < until && !tour_interrupt_pending(tour);)
    sleep_secs(0.3);
}

// Evidence is optional: with no window, no picture or one that is too large, the beat goes on
// without a shot.
void take_evidence_shot(TourRun& run, const Beat& beat) {
  const std::optional<Capture> capture = run.window ? tour_capture(run.context, run.window->hwnd) : std::nullopt;
  if (!capture || !capture->bytes || capture->bytes->size() > kLargestShotBytes) return;
  tour_record_push(run.tour, "shots",
                   Json::object({{"label", beat.plan.title},
                                 {"title", beat.plan.title},
                                 {"path", capture->path},
                                 {"image", base64_encode(*capture->bytes)}}));
}

// The seconds are set before the step is stored. They leave out the idling that follows; the
// "beat-end" event includes it.
void record_step(TourRun& run, Beat& beat, double started_at) {
  beat.step.set("seconds", round_to(now_secs() - started_at, 2));
  run.steps.push_back(beat.step);
  tour_record_push(run.tour, "steps", beat.step);
}

// Zooms come in pairs that nearly cancel out: 1.18 * 0.85 is about 1.003. In 3D, counts 0 to 5
// orbit by 6 degrees each and count 6 zooms by 1.12; count 13 zooms by 0.9.
Json idle_gesture(std::string_view space, int count) {
  if (space == "2d")
    return Json::object({{"space", "2d"}, {"action", "zoom"}, {"factor", count % 2 == 0 ? 1.18 : 0.85}, {"steps", 10}});
  if (count % 7 != 6) return Json::object({{"action", "orbit"}, {"degrees", 6}});
  return Json::object({{"action", "zoom"}, {"factor", count / 7 % 2 == 0 ? 1.12 : 0.9}});
}

/// Keeps the picture alive until the narration has finished; how many gestures that took.
int idle(TourRun& run, const Beat& beat) {
  // A beat that made no gesture of its own just waits here, with the picture left as it is.
  const bool may_move = beat.step["motion"]["gestures"].as_int() >= 1 && run.window;
  const double until = now_secs() + kLongestIdleSeconds;
  int tried = 0, succeeded = 0;
  while (clip_playing() && now_secs() < until && !run.tour.stop_requested) {
    if (const std::optional<std::string> action = tour_panel_poll(run.tour)) {
      // Put back so that play_beats finds the press at its next poll and acts on it.
      tour_press_put_back(run.tour, *action);
      break;
    }
    if (may_move && tour_window_in_front(run.context, run.window->hwnd)) {
      // `tried` advances after a failed gesture too, so the next round goes on with the following
      // one.
      if (handle_view(idle_gesture(beat.space, tried++), run.context)["success"].is_true()) ++succeeded;
      sleep_secs(beat.space == "2d" ? 2.2 : 1.0);
    } else {
      sleep_secs(0.4);
    }
  }
  return succeeded;
}

// The step is already in the record by now, so its last entry is changed in place, under the lock.
void record_idle_gestures(Tour& tour, int count) {
  const std::lock_guard lock(tour.mutex);
  tour.record.member("steps").mutable_items().back().member("motion").set("idleGestures", count);
}

void end_without_library(TourRun& run, Beat& beat, double started_at) {
  const std::string why = text_member(beat.step, "error", "the sample library did not open");
  tour_caption(run.tour, "Fusion tour stopped: " + why, 8000);
  record_step(run, beat, started_at);
  tour_record_set(run.tour, {{"error", why}});
}

/// False when the tour can't go on.
bool play_beat(TourRun& run, std::string_view panel_state) {
  Tour& tour = run.tour;
  Beat beat = begin_beat(run, panel_state);
  const double started_at = now_secs();
  do_beat_work(run, beat);
  if (!beat.ok()) narration_end(tour);
  // Work cut short by a stop is no missing library: play_beat then returns true and play_beats
  // reports `stopped` rather than `failed`.
  if (!beat.ok() && beat.plan.key == "library" && !tour.stop_requested) {
    end_without_library(run, beat, started_at);
    return false;
  }
  tour_event(tour, "action-done", Json::object({{"ok", beat.step["ok"]}, {"error", beat.step["error"]}}));

  // Has to come before beat_failure, which reads the `verified` and `motion` members that this
  // call leaves in the step.
  if (beat.ok() && !tour.stop_requested && beat.space != "none") check_and_move(run, beat);
  if (const std::optional<std::string> why = beat_failure(beat.step); why && !tour.stop_requested)
    narrate_failure(tour, beat, *why);
  take_evidence_shot(run, beat);
  record_step(run, beat, started_at);
  tour_progress(run);
  // Closed before idling, which lasts as long as a clip plays: fillers would keep prolonging it.
  tour.filler_window = false;

  if (const int gestures = idle(run, beat); gestures > 0) record_idle_gestures(tour, gestures);
  tour_event(tour, "beat-end",
             Json::object(
                 {{"index", beat.number}, {"key", beat.plan.key}, {"seconds", round_to(now_secs() - started_at, 2)}}));
  return true;
}

/// To the beat before the one that was played last.
void step_back(TourRun& run) {
  // With three beats played one step remains, so the second beat comes next. With one or none the
  // tour starts over.
  const std::size_t played = run.steps.size();
  run.steps.resize(played < 2 ? 0 : played - 2);
}

}  // namespace

// The beat's own error comes first, then the screen check, then the motion. A beat without a
// check, such as the cloud search, passes on its `ok` alone.
std::optional<std::string> beat_failure(const Json& step) {
  if (!step["ok"].is_true()) return first_sentence(text_member(step, "error", "the step did not complete"));
  if (step["verified"]["ok"].is_false()) return "its view could not be confirmed on screen";
  if (motion_stood_still(step["motion"])) return "the view did not move";
  return std::nullopt;
}

TourOutcome play_beats(TourRun& run) {
  while (run.steps.size() < kTourBeats.size()) {
    std::optional<std::string> action = tour_panel_poll(run.tour);
    const bool was_paused = action == "pause";
    if (was_paused) action = wait_while_paused(run);
    // Asked after the pause, so that a stop during it doesn't start another beat.
    if (run.tour.stop_requested) break;
    // "next" and "play" have done their part by cutting the last beat short.
    if (action == "prev") step_back(run);
    if (!play_beat(run, was_paused ? "playing" : "")) return TourOutcome::failed;
  }
  return run.tour.stop_requested ? TourOutcome::stopped : TourOutcome::complete;
}
