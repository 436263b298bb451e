/*
 * Moves the simulated main window about, calls size_fusion_window and reads back its bounds. One
 * test walks through window positions on two monitors, the other makes each resize fail. Both talk
 * to one simulator, through its control calls and through the handler context, so a change made by
 * one is seen by the other.
 */
#include "core/lifecycle/window_size.h"

#include <gtest/gtest.h>

#include "core/desktop/windows.h"
#include "core/records/settings.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(size_fusion_window, GrowsASmallWindowOnly) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const auto monitor = [](int left, int width, int height, bool primary) {
    return Json::object({{"left", left}, {"top", 0}, {"width", width}, {"height", height}, {"primary", primary}});
  };
  fusion.control(
      "monitors",
      Json::object({{"monitors", Json::array({monitor(0, 2560, 1440, true), monitor(2560, 1000, 840, false)})}}));
  struct Case {
    const char* name;
    Json rect;  // left, top, width, height
    bool maximized;
    Json to;  // null: left alone
  };
  // Expected bounds work out as 92 percent of the monitor's width and of its height less 40,
  // centred. On the primary, 0.92 * 2560 gives 2355 and 0.92 * 1400 gives 1288, at left 102 and
  // top 56. A window on no monitor gets the primary's bounds.
  const Case cases[] = {
      {"small", Json::array({100, 100, 1200, 800}), false, Json::array({102, 56, 2355, 1288})},
      {"large enough", Json::array({100, 100, 1800, 1200}), false, nullptr},
      {"maximised by the user", Json::array({0, 0, 800, 600}), true, nullptr},
      {"on the other monitor", Json::array({2600, 50, 400, 300}), false, Json::array({2600, 32, 920, 736})},
      {"on no monitor", Json::array({9000, 9000, 400, 300}), false, Json::array({102, 56, 2355, 1288})},
  };
  const std::int64_t main = fusion_windows(context).main.value();
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    fusion.control("change_window", Json::object({{"hwnd", main}, {"rect", c.rect}, {"maximized", c.maximized}}));
    // All cases share one window, so what an earlier case stored must go, or it could decide this
    // one.
    ASSERT_EQ(prefs_set(program.settings_dir(), "fusionWindowSize", nullptr), "") << "as if it were a new window";
    const Json result = size_fusion_window(context);
    EXPECT_EQ(result["sized"], Json(!c.to.is_null())) << result;
    if (c.to.is_null()) continue;
    const Rect rect = rect_normalize(fusion_windows(context).windows[0]["rect"]);
    EXPECT_EQ(Json::array({rect.left, rect.top, rect.width, rect.height}), c.to);
  }
}

TEST(size_fusion_window, TriesSixTimesAndThenLeavesItAlone) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("change_window",
                 Json::object({{"hwnd", *fusion_windows(context).main}, {"rect", Json::array({0, 0, 400, 300})}}));
  // 99 failures outlast the eight calls below, so no attempt ever succeeds.
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_set_window_bounds"}, {"times", 99}}));
  for (int time = 0; time < 8; ++time) size_fusion_window(context);
  EXPECT_EQ(fusion.asked("agent", "desktop_set_window_bounds").size(), 6u);
}
