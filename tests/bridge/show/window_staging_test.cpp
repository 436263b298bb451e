// Fusion's window on a simulated desktop.

#include "bridge/show/window_staging.h"

#include <gtest/gtest.h>

#include "core/channels/agent_client.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class WindowStaging : public testing::Test {
 protected:
  ~WindowStaging() override {
    desktop.control("clear_faults");
    restore_fusion_windows(context, "end");
  }

  Json window(std::int64_t hwnd) const {
    for (const Json& record : desktop.control("state")["windows"].items())
      if (record["hwnd"] == Json(hwnd)) return record;
    return {};
  }
  void set_state(const char* state) const {
    EXPECT_TRUE(
        kelo_post("desktop_set_window_state", Json::object({{"hwnd", fusion.hwnd}, {"state", state}}), {}, 600));
  }
  /// It opens in front.
  std::int64_t open_other_window(const char* title) const {
    return desktop.control("open_window", Json::object({{"title", title}}))["hwnd"].as_int();
  }
  void refuse(const char* tool) const {
    desktop.control("fault", Json::object({{"where", "agent"}, {"command", tool}}));
  }

  const Simulator desktop{Simulator::Fusion::running, 5};
  const TemporaryProgram program{desktop};
  HandlerContext context = program.context();
  const MainWindow fusion = find_fusion_window(context).value();
  const std::filesystem::path restore_file = window_bounds_path(program.settings_dir());
};

}  // namespace

TEST_F(WindowStaging, PlacesOnThePrimaryMonitorAndPutsBack) {
  desktop.control("monitors", *parse_json(R"({"monitors": [{"primary": false}, {"left": 1920, "primary": true}]})"));
  const Json before = window(fusion.hwnd)["rect"];
  EXPECT_EQ(place_fusion_window(context, fusion),
            *parse_json(R"({"placed": true, "x": 1968, "y": 26, "w": 1824, "h": 988, "error": null})"));
  EXPECT_EQ(window(fusion.hwnd)["rect"]["left"], Json(1968));
  place_fusion_window(context, fusion);
  EXPECT_EQ(read_json_file(restore_file)->size(), 1u);

  EXPECT_EQ(restore_fusion_windows(context, "end"), 1);
  EXPECT_EQ(window(fusion.hwnd)["rect"], before);
  EXPECT_FALSE(std::filesystem::exists(restore_file));
  EXPECT_EQ(restore_fusion_windows(context, "end"), 0);
}

TEST_F(WindowStaging, LeavesAWindowWhereTheUserHasMovedItSince) {
  place_fusion_window(context, fusion);
  const Json moved = *parse_json(R"({"x": 100, "y": 90, "w": 1100, "h": 700})");
  EXPECT_TRUE(
      kelo_post("desktop_set_window_bounds", Json(moved).merge(Json::object({{"hwnd", fusion.hwnd}})), {}, 600));
  const Json his = window(fusion.hwnd)["rect"];
  EXPECT_EQ(restore_fusion_windows(context, "stop"), 0);
  EXPECT_EQ(window(fusion.hwnd)["rect"], his);
}

TEST_F(WindowStaging, SaysWhyItCouldNotPlace) {
  refuse("desktop_set_window_bounds");
  const Json refused = place_fusion_window(context, fusion);
  EXPECT_TRUE(refused["placed"].is_false() && refused["error"].as_text().starts_with("Refused")) << refused;
  refuse("desktop_list_monitors");
  EXPECT_EQ(place_fusion_window(context, fusion)["why"], Json("no monitor bounds"));
}

TEST_F(WindowStaging, DoesNotSendAMinimisedWindowOffTheScreen) {
  const Json before = window(fusion.hwnd)["rect"];
  set_state("minimize");
  place_fusion_window(context, fusion);
  EXPECT_EQ(restore_fusion_windows(context, "end"), 1);
  EXPECT_TRUE(window(fusion.hwnd)["minimized"].is_true());
  set_state("restore");
  EXPECT_EQ(window(fusion.hwnd)["rect"], before);
}

TEST_F(WindowStaging, RestoresWhatAnEarlierProcessLeftButOnlyFusions) {
  const std::int64_t other = open_other_window("Autodesk Fusion - a web page about it");
  EXPECT_EQ(find_fusion_window(context)->hwnd, fusion.hwnd);

  const Json before = window(other);
  Json left = Json::array();
  for (const std::int64_t hwnd : {other, fusion.hwnd, std::int64_t{1}})
    left.push_back(Json::object({{"hwnd", hwnd}, {"x", 5}, {"y", 6}, {"w", 700}, {"h", 500}, {"maximized", true}}));
  ASSERT_EQ(write_file(restore_file, json_text(left)), "");

  refuse("desktop_list_windows");
  EXPECT_EQ(restore_fusion_windows(context, "leftovers"), 0);
  desktop.control("clear_faults");
  EXPECT_EQ(restore_fusion_windows(context, "leftovers"), 1);
  EXPECT_TRUE(window(fusion.hwnd)["maximized"].is_true());
  EXPECT_EQ(window(other), before);
}

TEST_F(WindowStaging, LowersAWindowInTheWayUnlessItIsAViewer) {
  open_other_window("Notes");
  EXPECT_TRUE(bring_fusion_to_front(context, fusion.hwnd, "the tour is starting"));
  EXPECT_TRUE(desktop.asked("agent", "desktop_set_window_state").empty());

  refuse("desktop_bring_to_front");
  open_other_window("Mail");
  EXPECT_TRUE(bring_fusion_to_front(context, fusion.hwnd, "a beat"));
  open_other_window("office-pc - ANYDESK");
  EXPECT_FALSE(bring_fusion_to_front(context, fusion.hwnd, "a beat"));
  EXPECT_EQ(desktop.asked("agent", "desktop_set_window_state").size(), 1u);
}
