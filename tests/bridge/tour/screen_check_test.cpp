// What the tour sees of Fusion's window, and does to its view.

#include <gtest/gtest.h>

#include "bridge/tour/gestures.h"
#include "bridge/tour/remote_presses.h"
#include "bridge/tour/screen_check.h"
#include "bridge/tour/tour_run.h"
#include "core/system/files.h"
#include "os-win/programs.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Opens the sample footprint in a simulated Fusion and brings its window to the front, the state
// from which the checks and gestures start.
class Screen : public testing::Test {
 protected:
  Screen() {
    const auto sample = program_folder() / "resources/samples/ADS8588SIPM.fusion.lbr";
    EXPECT_TRUE(program
                    .run("show_footprint",
                         Json::object({{"name", "ADS8588SIPM"}, {"libraryPath", path_text(sample)}}))["success"]
                    .is_true());
    bring_fusion_to_front(context, hwnd, "a test");
  }
  Json check(std::string_view expected) { return check_on_screen(tour, context, hwnd, "Footprint", expected); }
  Json play(const char* plan) {
    std::vector<ChoreographyStep> steps;
    // Each member of the plan is one step: its name is the label that an abort message quotes, its
    // value the action.
    for (const auto& [label, action] : parse_json(plan).value().members()) steps.push_back({label, action});
    return tour_gestures(tour, context, hwnd, "2d", steps);
  }
  void user_switches_to(const char* title) {
    const Json window = fusion.control("open_window", Json::object({{"title", title}}));
    fusion.control("user", Json::object({{"focus", window["hwnd"]}}));
  }

  // The order of the members matters: the context comes from the program, and the window can be
  // looked up only when the simulator and the context exist.
  const Simulator fusion{Simulator::Fusion::running, 5};
  const TemporaryProgram program{fusion};
  HandlerContext context = program.context();
  Tour& tour = *tour_begin(context, false).tour;
  const std::int64_t hwnd = find_fusion_window(context).value().hwnd;
};

TEST_F(Screen, AWrongOrBlankViewIsNotConfirmed) {
  // Part of the name in other letter case is enough to confirm the document.
  EXPECT_TRUE(check("ads8588")["ok"].is_true()) << check("ads8588");
  EXPECT_TRUE(check("Amplifier")["ok"].is_false());
  fusion.control("blank_canvas");
  // Nothing is expected of the title here, so the empty canvas alone makes the check fail.
  const Json blank = check("");
  EXPECT_TRUE(blank["title"].is_null() && blank["painted"].is_false() && blank["ok"].is_false()) << blank;
}

TEST_F(Screen, AViewThatMovesAndComesBackHasMoved) {
  const Json still = play(R"({"rest": {"action": "wait", "seconds": 0.1}})");
  EXPECT_TRUE(motion_stood_still(still)) << still;
  // The second gesture takes back the first. A comparison of just the views before and after the
  // whole plan could miss the motion.
  const Json motion = play(R"({"in": {"action": "zoom", "factor": 2.0}, "back": {"action": "fit"}})");
  EXPECT_EQ(motion["gestures"], Json(2)) << motion;
  EXPECT_TRUE(motion["viewChanged"].is_true());
}

TEST_F(Screen, GesturesEndWhenTheyAreNotWanted) {
  const char* sweep = R"({"pads": {"action": "sweep", "path": [[0.5, 0.5], [0.6, 0.5]]}})";
  // A lost connection ends the plan at that step, with the label in the message.
  fusion.drops_the_connection_on("desktop_hover", "agent");
  EXPECT_EQ(play(sweep)["aborted"], Json("pads: hover refused"));
  // The title is that of a remote-desktop program, and such a window doesn't count as the user
  // having switched away.
  user_switches_to("Office PC - AnyDesk");
  EXPECT_TRUE(tour_window_in_front(context, hwnd));

  // The sweep above did reach the agent, so its requests are cleared before the check at the end
  // that no hover was sent.
  fusion.control("forget");
  user_switches_to("Letter - Notepad");
  EXPECT_EQ(play(sweep)["aborted"], Json("window not in front before pads (user switched away)"));
  // The other window is still in front, yet the abort now names the stop: requests to stop are
  // looked at first.
  tour_remote_press(tour, "next", 1, "poll");
  const Json motion = play(sweep);
  EXPECT_EQ(motion["aborted"], Json("stop requested before pads"));
  // An aborted plan isn't reported as a view that stood still, for its gestures were never tried.
  EXPECT_FALSE(motion_stood_still(motion));
  EXPECT_TRUE(fusion.asked("agent", "desktop_hover").empty());
}

TEST(beat_failure, SaysWhyInWordsForACaption) {
  // 120 characters with one blank after the 76th. The text is cut at that blank and not within the
  // second word.
  const std::string long_error = std::string(76, 'x') + " " + std::string(43, 'y');
  // Missing evidence is no failure: a check that couldn't be made or a view that couldn't be
  // measured gives no reason. An error is cut down to its first sentence, and the dot in a.lbr
  // doesn't end it because no blank follows.
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {R"({"ok": true, "verified": {"why": "no Fusion window"}})", std::nullopt},
      {R"({"ok": true, "verified": {"ok": false}})", "its view could not be confirmed on screen"},
      {R"({"ok": true, "motion": {"gestures": 3, "viewChanged": false}})", "the view did not move"},
      {R"({"ok": true, "motion": {"gestures": 3, "viewChanged": false, "viewMeasured": false}})", std::nullopt},
      {R"({"ok": false, "error": null})", "the step did not complete"},
      {R"({"ok": false, "error": " No a.lbr here... Try again."})", "No a.lbr here"},
      {R"({"ok": false, "error": ")" + long_error + "\"}", std::string(76, 'x') + "..."},
  };
  for (const auto& [step, why] : cases) EXPECT_EQ(beat_failure(parse_json(step).value()), why) << step;
}

}  // namespace
