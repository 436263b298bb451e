// The first step of a tour that finds Fusion closed.

#include "bridge/demo/steps.h"
#include "bridge/demo/texts.h"
#include "bridge/signin/signin.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/desktop/save_prompts.h"
#include "core/lifecycle/healing.h"
#include "core/lifecycle/start.h"
#include "core/system/clock.h"

namespace {

// 30 rounds of 5 seconds wait at least 150 seconds, and longer by what the calls in each round
// take.
constexpr int kRounds = 30;
constexpr double kRoundSeconds = 5;
constexpr const char* kNeverReady = "Fusion launched but its add-in never became ready";

// Sleeps before it asks, as Fusion has only just been started. The prompts are looked after
// following each vain try, the last one included.
bool addin_comes_up(HandlerContext& context) {
  for (int round = 0; round < kRounds; ++round) {
    sleep_secs(kRoundSeconds);
    if (demo_addin_answers(context)) return true;
    save_prompt_sentinel(context);
  }
  return false;
}

// Signing in is no step of the plan, so it is written into the record by hand. Progress then shows
// it, and a failure is told under its name.
DemoStepEnd sign_in(DemoRun& run) {
  run.record({{"step", "signin"}, {"stepLabel", "Signing in (one-time, driving it for you)"}});
  const Json answer = handle_signin(Json::object({{"auto", true}}), run.context);
  // With a warm browser session it needs nobody.
  if (answer["done"].is_true()) return demo_wait_addin(run.context) ? DemoStepEnd() : DemoStepEnd{.error = kNeverReady};
  // An answer that names no wall counts as one that asks for credentials.
  const std::string wall = py_str_literal(text_member(answer, "signinWall", "credentials"));
  run.warn(fill("sign-in required: drove to wall {}; user toasted; {}", {wall, text_member(answer, "stage", "None")}));
  return {.error = fill(demo_text("tour", "signin_needed"), {wall})};
}

}  // namespace

// Whether a sign-in is needed is asked only after the whole wait was in vain, so a normal start
// never gets there.
DemoStepEnd demo_launch_fusion(DemoRun& run, const DemoStep&) {
  handle_start(run.context);
  if (addin_comes_up(run.context)) return {};
  if (handle_readiness(run.context)["needsSignin"].is_true()) return sign_in(run);
  return {.error = kNeverReady};
}
