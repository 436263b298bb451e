/*
 * Checks the badge that the program puts on Fusion's taskbar button while it drives Fusion. The
 * tests compare what the program remembers about the badge with what the simulator's taskbar
 * shows. A badge must be put on before it can be taken off, and the memory may change only when
 * the agent has carried out the request.
 */
#include "core/desktop/driving.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(driving_badge, ShowsWhoIsInControl) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // With no badge up, turning it off returns false without a request to the agent.
  EXPECT_FALSE(taskbar_badge_off(context));
  EXPECT_FALSE(last_driving_at(context));
  EXPECT_TRUE(fusion.asked("agent", "desktop_taskbar").empty());

  const std::int64_t main = *fusion_windows(context).main;
  EXPECT_TRUE(taskbar_badge_on(context, main));
  record_driving_verb(context);
  EXPECT_TRUE(driving_badge_shown(context));
  EXPECT_TRUE(last_driving_at(context));
  const auto button = [&] { return fusion.control("state")["taskbar"][std::to_string(main)]; };
  EXPECT_EQ(button()["overlay"]["tooltip"], Json("Zurn is driving Fusion"));

  // One refusal makes the first attempt fail. The badge must still count as shown, or the second
  // attempt would have nothing to take off.
  fusion.control("fault", *parse_json(R"({"where":"agent","command":"desktop_taskbar","kind":"refuse","times":1})"));
  EXPECT_FALSE(taskbar_badge_off(context));
  EXPECT_TRUE(driving_badge_shown(context)) << "it is still on";
  EXPECT_TRUE(taskbar_badge_off(context));
  EXPECT_FALSE(button().contains("overlay"));
}

TEST(driving_badge, GoesAtOnceWhenItIsTurnedOff) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  ASSERT_TRUE(taskbar_badge_on(context, *fusion_windows(context).main));
  // Turning the setting on leaves the badge as it is; turning it off removes it within the same
  // call.
  program.run("set_driving_badge", Json::object({{"on", true}}));
  EXPECT_TRUE(driving_badge_shown(context));
  program.run("set_driving_badge", Json::object({{"on", false}}));
  EXPECT_FALSE(driving_badge_shown(context));
}
