// The start of a step-list tour: its plan, its record and its thread.

#include "bridge/demo/demo.h"
#include "bridge/demo/demo_registry.h"
#include "bridge/demo/steps.h"
#include "bridge/demo/texts.h"
#include "core/background.h"
#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

// Needs a plan with at least one step. The first step is entered before it begins, so that a
// failure ahead of it still has a step and a label to name.
DemoRecord first_record(const DemoRun& run) {
  Json ids = Json::array();
  for (const DemoStep& step : run.plan) ids.push_back(step.id);
  return Json::object({{"demoId", run.demo_id},
                       {"percent", 0},
                       {"elapsedSec", 0},
                       {"estimatedSec", demo_plan_seconds(run.plan)},
                       {"step", run.plan.front().id},
                       {"stepLabel", run.plan.front().label},
                       {"done", false},
                       {"failed", false},
                       {"steps", ids},
                       {"shots", Json::array()},
                       {"started", run.started_at}});
}

// The captions are part of the reply even when the tour shows none on the desktop. A step without
// a caption of its own gets its label.
Json start_reply(const DemoRun& run) {
  Json steps = Json::array();
  for (const DemoStep& step : run.plan)
    steps.push_back(Json::object({{"step", step.id},
                                  {"label", step.label},
                                  {"estimatedSec", step.estimate_seconds},
                                  {"caption", demo_step_caption(step.id).value_or(step.label)}}));
  return success({{"demoId", run.demo_id},
                  {"estimatedSec", demo_plan_seconds(run.plan)},
                  {"steps", steps},
                  {"statusVerb", "fusion_demo_progress"},
                  {"_hint", fill(demo_text("tour", "started"), {run.demo_id})}});
}

}  // namespace

Json handle_demo_legacy(const Json& args, HandlerContext& context) {
  const DemoOptions options = demo_options(args);
  // Asked once, so that the plan's "launch" step and the run's cold_start agree even if Fusion
  // comes up in between.
  const bool cold_start = !demo_addin_answers(context);
  // The tour gets a context of its own, because it goes on after this call has returned.
  const DemoRun run = {.context = HandlerContext(context.program_pointer(), context.caller()),
                       .demo_id = "tour-" + hex_text(random_bytes(4)),
                       .options = options,
                       .plan = demo_plan(options, cold_start, context.settings_dir()),
                       .cold_start = cold_start,
                       .started_at = now_secs()};
  // The record has to be there before the thread starts: updates for an unknown id are dropped
  // silently, and the caller may ask for progress as soon as it has the reply.
  demo_registry_insert(run.demo_id, first_record(run));
  // The thread holds a copy, and the runner takes another one that it may change. The run here
  // stays as it was for the reply.
  in_background("demo", [run] { demo_tour_runner(run); });
  return start_reply(run);
}
