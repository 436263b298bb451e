#include "bridge/show/interactive.h"

#include <gtest/gtest.h>

#include "core/desktop/banner.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(interactive, IsFalseWithoutTheAddin) {
  const Json answer = TemporaryProgram().run("interactive");
  EXPECT_TRUE(answer["success"].is_true());
  EXPECT_TRUE(answer["interactive"].is_false() && answer["addinUp"].is_false() && answer["mainThreadMs"].is_null());
}

TEST(interactive, ProbesUnlessToldNotTo) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  palette_banner_show(context, "Routing", "");

  const Json quiet = program.run("interactive", Json::object({{"probeMainThread", false}}));
  EXPECT_TRUE(quiet["interactive"].is_true() && quiet["activeJobs"].is_null()) << quiet;
  EXPECT_EQ(quiet["palette"]["lastTitle"], Json("Routing"));
  EXPECT_TRUE(fusion.asked("addin", "run_modeling_script").empty());

  const Json probed = program.run("interactive", Json::object({{"probeMainThread", "true"}}));
  EXPECT_TRUE(probed["activeJobs"].is_false() && probed["mainThreadMs"].is_integer()) << probed;
}

TEST(interactive, JudgesByJobsAndByTheMainThreadsOwnTime) {
  const struct {
    const char* name;
    bool succeeds, jobs;
    double seconds;
    bool interactive;
  } cases[] = {
      {"just quick enough", true, false, 2.4995, true}, {"too slow", true, false, 2.5005, false},
      {"jobs are active", true, true, 0.01, false},     {"the script failed", false, false, 0.01, true},
      {"it timed out", false, false, 60, false},
  };
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  for (const auto& c : cases) {
    HandlerContext context = program.context();
    context.send_addin_commands_with([&](std::string_view, const Json&) {
      sleep_secs(3);  // in the gates
      context.addin_timing.addin += c.seconds;
      const Json result = Json::object({{"jobs", c.jobs}});
      return Json::object({{"success", c.succeeds}, {"data", Json::object({{"result", result}})}});
    });
    const Json answer = handle_interactive(context, true);
    EXPECT_EQ(answer["interactive"], Json(c.interactive)) << c.name;
    EXPECT_EQ(answer["mainThreadMs"].is_integer(), c.succeeds) << c.name;
  }
}
