/*
 * Moves through a tour's plan one step at a time. walk() reads the user's flags from the demo
 * registry, chooses the due step or the last showcase again, and hands it to perform(), which
 * announces it, runs the work and books its estimated time. Flags are looked at only between
 * steps, so a stop or pause requested during a step takes effect once that step has returned. An
 * error from the work ends the walk.
 */
#include "bridge/demo/step_engine.h"

#include <algorithm>
#include <array>

#include "bridge/demo/demo_panel.h"
#include "bridge/demo/demo_registry.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kStopped = "tour exited by the user (transport control)";
constexpr double kPauseSeconds = 1.5;

/// The steps that "back" returns to.
constexpr std::array<std::string_view, 7> kShowcaseKinds = {"symbol",   "footprint", "device", "schematic",
                                                            "2d-board", "3d-board",  "library"};

class StepEngine {
 public:
  StepEngine(DemoRun& run, const DemoStepWork& work)
      : run_(run), work_(work), total_seconds_(demo_plan_seconds(run.plan)) {}

  std::optional<std::string> walk(DemoPanel* panel) {
    while (next_ < run_.plan.size()) {
      if (panel) panel->move_to(next_);
      // Comes before the abort test, so that an abort given during a pause is acted on at once and
      // not after one more step.
      hold_while_paused();
      if (take_flag("abort")) return kStopped;
      if (take_flag("skipNext")) {
        skip(run_.plan[next_]);
        ++next_;
        continue;
      }
      // The flag is taken even when no showcase step has run, so an early "back" is used up
      // without effect. A replay leaves `next_` alone: with step 4 due and step 2 shown again,
      // step 4 is still due afterwards.
      const bool is_replay = take_flag("replayPrev") && last_showcase_;
      const DemoStep& step = is_replay ? *last_showcase_ : run_.plan[next_];
      if (!is_replay) ++next_;
      if (auto error = perform(step, is_replay)) return error;
    }
    return std::nullopt;
  }

 private:
  bool take_flag(std::string_view key) const { return demo_registry_take_flag(run_.demo_id, key); }

  void hold_while_paused() const {
    // The abort flag is only looked at here; walk() takes it right after and ends the tour.
    while (run_.recorded("paused").is_true() && !run_.recorded("abort").is_true()) {
      run_.record({{"stepLabel", "Paused - press play to continue"}, {"stepCaption", "Paused."}});
      sleep_secs(kPauseSeconds);
    }
  }

  void skip(const DemoStep& step) {
    run_.append("skippedSteps", step.id);
    // Skipped time counts as done, so skipping moves the percentage forward as well.
    done_seconds_ += step.estimate_seconds;
  }

  std::optional<std::string> perform(const DemoStep& step, bool is_replay) {
    // Points into the plan, which therefore must not be changed or reallocated while the walk
    // lasts.
    if (std::ranges::count(kShowcaseKinds, step.id)) last_showcase_ = &step;
    // The period grows with the step and leaves room for overruns: an estimate of 20 asks for 20 *
    // 3 + 240 = 300.
    if (!run_.options.foreground)
      run_.context.host().keep_fusion_in_background(static_cast<double>(step.estimate_seconds) * 3 + 240, false);
    const double started = now_secs();
    announce(step);
    const DemoStepEnd end = work_(run_, step);
    // With `worked` false and no error the walk goes on, but no timing sample is stored and no
    // estimate is booked.
    if (end.error || !end.worked) return end.error;

    // Cold launches are filed apart from the other samples.
    timing_record(run_.context.settings_dir(), step.id, now_secs() - started,
                  step.id == "launch" && run_.cold_start ? "cold" : "any");
    // A step that is shown again brings the end no closer.
    if (!is_replay) done_seconds_ += step.estimate_seconds;
    run_.record({{"percent", percent()}, {"elapsedSec", run_.elapsed_seconds()}});
    return std::nullopt;
  }

  std::string caption_of(const DemoStep& step) const {
    const bool lacks_chip = step.id == "3d-board" && !run_.state.bound;
    return demo_step_caption(lacks_chip ? "3d-board-unbound" : step.id).value_or(step.label);
  }

  void announce(const DemoStep& step) const {
    const std::string caption = caption_of(step);
    if (run_.options.captions) demo_caption_show(run_.context.caller(), caption, step.estimate_seconds);
    const std::uint64_t elapsed = run_.elapsed_seconds();
    // Built once, because the same numbers go to the top of the record and into its `progress`.
    // The std::min keeps the unsigned remainder from wrapping: 130 elapsed of 100 gives an
    // `etaSec` of 0.
    const Json numbers =
        Json::object({{"percent", percent()},
                      {"elapsedSec", elapsed},
                      {"estimatedSec", total_seconds_},
                      {"etaSec", total_seconds_ - std::min(elapsed, total_seconds_)},
                      {"confidence", timing_estimate_or(run_.context.settings_dir(), step.id, 0).second},
                      {"startKind", run_.cold_start ? "cold" : "warm"}});
    demo_registry_update(run_.demo_id, [&](DemoRecord& record) {
      record.merge(Json::object({{"step", step.id}, {"stepLabel", step.label}, {"stepCaption", caption}}));
      record.merge(numbers);
      record.set("progress", Json::object({{"phase", step.id}, {"stepLabel", step.label}})).merge(numbers);
    });
  }

  // 30 of 120 estimated seconds give 25. The divisor is at least 1, so a plan without estimates
  // gives 0 instead of a division by zero.
  std::uint64_t percent() const { return done_seconds_ * 100 / std::max<std::uint64_t>(total_seconds_, 1); }

  DemoRun& run_;
  const DemoStepWork& work_;
  const std::uint64_t total_seconds_;
  std::size_t next_ = 0;            // the step that is due
  std::uint64_t done_seconds_ = 0;  // the estimates of the steps that ended or were skipped
  const DemoStep* last_showcase_ = nullptr;
};

}  // namespace

std::optional<std::string> demo_run_steps(DemoRun& run, const DemoStepWork& work, DemoPanel* panel) {
  return StepEngine(run, work).walk(panel);
}
