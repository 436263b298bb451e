/*
 * An ActivityBanner shows itself when it is built and hides when it is destroyed. If Fusion cannot
 * take the request to hide, a thread goes on trying and holds the program meanwhile, so the tests
 * wait for the program's use count to fall before they look.
 */
#include "core/desktop/banner.h"

#include <gtest/gtest.h>

#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(activity_banner, GoesThoughFusionWasBusyWhenTheWorkEnded) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const long users = program.program().use_count();
  {
    const ActivityBanner banner(context, "Opening", "");
    // Set after the banner is shown, so that the two errors hit the requests to hide it.
    fusion.control("fault", *parse_json(R"({"where": "addin", "command": "activity_banner", "kind": "error", "times": 2,
                                            "answer": {"success": false, "error": "main thread busy"}})"));
  }
  // The thread that tries again holds the program until it ends.
  while (program.program().use_count() > users) sleep_secs(1);
  const std::vector<Json> asked = fusion.asked("addin", "activity_banner");
  // One request to show, two to hide that fail, and a third that succeeds.
  ASSERT_EQ(asked.size(), 4u);
  EXPECT_EQ(asked.back()["args"]["action"], Json("hide"));
}

TEST(activity_banner, GoesHoweverLongFusionWorksOn) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const long users = program.program().use_count();
  {
    const ActivityBanner banner(context, "Opening", "");
    fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 100}}));
    fusion.is_silent_on("/status");  // its other threads get no turn either
  }
  while (program.program().use_count() > users) sleep_secs(1);
  // Fusion itself is asked whether the banner is visible, as a request to hide proves nothing
  // while it hangs.
  const Json script = Json::object({{"script", "result = ui.palettes.itemById('zurn-bridge-banner').isVisible"}});
  const Json visible = context.addin("run_modeling_script", script);
  EXPECT_EQ(visible["data"]["result"], Json(false)) << visible;
}

TEST(activity_banner, HidesNoneThatTookItsPlace) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  std::optional<ActivityBanner> first(std::in_place, context, "Opening", "");
  const ActivityBanner second(context, "Opening", "");  // two verbs at once may say the same
  // The first ends after the second was shown, so hiding now would take away the second's banner.
  first.reset();
  EXPECT_EQ(fusion.asked("addin", "activity_banner").back()["args"]["action"], Json("show"));
}
