// The walk through a plan, with steps that only note that they ran.

#include "bridge/demo/step_engine.h"

#include <gtest/gtest.h>

#include <future>

#include "bridge/demo/demo_registry.h"
#include "core/base/text.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "tests/support/temporary_program.h"

namespace {

// Walks a real plan with replaced work. The tests compare the ids that ran, in order, and then
// read what the engine left in the record of the tour. The run is a member, so a test that walks
// several times uses the same one.
class DemoSteps : public testing::Test {
 protected:
  DemoSteps() { run_clock_at(100, now_secs()); }

  /// The ids of the steps that ran, then why the tour ended.
  std::string walk(const DemoStepWork& work) {
    // The record has to be there before the first step, since press() changes it and the checks
    // read it.
    demo_registry_insert(run.demo_id, Json::object());
    std::vector<std::string> ran;
    const auto noted = [&](DemoRun& running, const DemoStep& step) {
      // Noted before the work is done, so a step that fails is listed as well, and one that is
      // shown again is listed twice.
      ran.push_back(step.id);
      return work(running, step);
    };
    if (const auto error = demo_run_steps(run, noted, nullptr)) ran.push_back("! " + *error);
    return join(ran, " ");
  }

  // Goes through the registry and not through the run, so the engine learns of the request only
  // when it looks at the record.
  void press(DemoTransport request) const {
    demo_registry_update(run.demo_id, [&](DemoRecord& record) { demo_record_request(record, request); });
  }

  const TemporaryProgram program;
  // The weights 10, 20, 30 and 40 add up to 100, so a percentage can be read off as the sum of the
  // finished steps: launch and symbol make 30. The run takes its context from the program, which
  // therefore has to be declared first.
  DemoRun run = {
      .context = program.context(),
      .demo_id = "tour-test",
      .options = {.query = "", .own_library = "", .foreground = true, .captions = false},
      .plan = {{"launch", "Launch", 10}, {"symbol", "Symbol", 20}, {"aps", "Search", 30}, {"3d-board", "3D", 40}},
      .cold_start = true,
      .started_at = now_secs()};
};

}  // namespace

TEST_F(DemoSteps, ObeyTheRemoteBetweenTwoOfThem) {
  // A request acts once the step it was pressed in has ended. Exit during symbol leaves 10 + 20 =
  // 30 percent, but during the last step it comes too late to cut anything. Prev during launch
  // repeats nothing, during symbol it shows symbol again, and during aps it goes back to symbol
  // and then on to 3d-board without a second aps. Next during symbol leaves out aps, and the tour
  // still ends at 100.
  const struct {
    const char* during;
    DemoTransport pressed;
    const char* ran;
    int percent;
  } cases[] = {
      {"symbol", DemoTransport::exit, "launch symbol ! tour exited by the user (transport control)", 30},
      {"3d-board", DemoTransport::exit, "launch symbol aps 3d-board", 100},
      {"launch", DemoTransport::prev, "launch symbol aps 3d-board", 100},
      {"symbol", DemoTransport::prev, "launch symbol symbol aps 3d-board", 100},
      {"aps", DemoTransport::prev, "launch symbol aps symbol 3d-board", 100},
      {"symbol", DemoTransport::next, "launch symbol 3d-board", 100},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.ran);
    bool pressed = false;
    EXPECT_EQ(walk([&](DemoRun&, const DemoStep& step) {
                if (step.id == c.during && !pressed) {  // a step that is shown again isn't pressed at again
                  pressed = true;
                  press(c.pressed);
                }
                return DemoStepEnd{};
              }),
              c.ran);
    EXPECT_EQ(run.recorded("percent"), Json(c.percent));
  }
  // Reads the record after the last row, the one in which next jumps over aps.
  EXPECT_EQ(run.recorded("skippedSteps"), Json::array({"aps"}));
}

TEST_F(DemoSteps, HoldWhilePaused) {
  // Has to outlive the step. The destructor of a future from std::async waits for its task, and
  // this task waits for the caption "Paused.", which can appear only after the step has returned.
  // Declared inside the step, it would block forever.
  std::future<void> user;
  EXPECT_EQ(walk([&](DemoRun&, const DemoStep& step) {
              if (step.id != "symbol") return DemoStepEnd{};
              press(DemoTransport::pause);
              user = std::async(std::launch::async, [&] {
                while (run.recorded("stepCaption") != Json("Paused.")) sleep_secs(1);
                // One press ends the pause and skips aps as well, so the walk goes from symbol
                // straight to 3d-board.
                press(DemoTransport::next);
              });
              return DemoStepEnd{};
            }),
            "launch symbol 3d-board");
}

TEST_F(DemoSteps, KeepProgressAndTimings) {
  EXPECT_EQ(walk([](DemoRun&, const DemoStep& step) {
              // An error ends the tour, while a step that merely reports no work lets it go on.
              if (step.id == "3d-board") return DemoStepEnd{.error = "broken"};
              return DemoStepEnd{.worked = step.id != "aps"};
            }),
            "launch symbol aps 3d-board ! broken");
  const Json progress = run.recorded("progress");
  EXPECT_EQ(progress["phase"], Json("3d-board"));
  // Launch and symbol give 10 + 20. Neither aps, which did no work, nor the broken 3d-board adds
  // its weight.
  EXPECT_EQ(progress["percent"], Json(30)) << "a step without work doesn't count";
  // The estimate is the sum of the weights less the time gone by, and never below zero: after 12
  // seconds it is 88.
  EXPECT_EQ(progress["etaSec"], Json(std::max<std::int64_t>(0, 100 - progress["elapsedSec"].as_int())));
  EXPECT_EQ(progress["startKind"], Json("cold"));
  EXPECT_EQ(run.recorded("stepCaption"), Json(demo_step_caption("3d-board-unbound")));

  std::vector<std::string> timed;
  // Only steps that worked leave a timing. Launch is filed under the kind of start, here cold, and
  // symbol under any.
  for (const auto& [key, samples] : timings_load(program.settings_dir()).members()) timed.push_back(key);
  EXPECT_EQ(join(timed, " "), "launch|cold symbol|any");
}
