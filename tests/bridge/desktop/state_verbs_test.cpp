// The report of what Fusion is doing and showing.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

// One Fusion goes through three states in turn: at rest, behind a save dialog, and frozen. The
// simulator keeps each state until it is told otherwise, so the order of the steps counts.
TEST(fusion_state, SaysWhatFusionShowsAndWhatHoldsItUp) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto state = [&](std::string_view args) { return program.run("fusion_state", *parse_json(args)); };

  const Json quiet = state(R"({"imageAs": "base64"})");
  EXPECT_EQ(quiet["activeDocument"], Json("Untitled")) << quiet;
  EXPECT_TRUE(read_file(quiet["nativeViewport"]["path"].as_text()));
  EXPECT_EQ(quiet["geometry"]["bodies"], Json(0));
  EXPECT_TRUE(quiet["windowPixels"]["dominantColorFraction"].is_number());
  // A PNG file begins with fixed signature bytes, and in base64 they read iVBOR.
  EXPECT_TRUE(quiet["screenshotBase64"].as_text().starts_with("iVBOR"));

  fusion.shows_dialog("save_changes");
  const Json asked = state(R"({"viewport": "native", "nativeViewport": false})");
  EXPECT_EQ(asked["blockingDialogs"][0]["category"], Json("save_changes")) << asked;
  EXPECT_TRUE(asked["_hint"].as_text().starts_with("A modal is up"));
  // A dialog waits for an answer, so neither verb may tell the caller that waiting is enough.
  for (const Json& behind_it : {asked, program.run("fusion_readiness")})
    EXPECT_FALSE(contains(behind_it["_hint"].as_text(), "end by themselves")) << behind_it["_hint"];
  EXPECT_FALSE(asked.contains("screenshot") || asked.contains("nativeViewport"));

  fusion.control("hang_fusion", *parse_json(R"({"how": "frozen"})"));
  // The launch is dated 100 seconds back, so a Fusion that doesn't respond is reported as still
  // starting, with its progress.
  ASSERT_EQ(prefs_merge(program.settings_dir(), Json::object({{"launchStartedAt", now_secs() - 100}})), "");
  const Json starting = state(R"({"screenshot": false})");
  EXPECT_TRUE(starting["addinResponding"].is_false()) << starting;
  EXPECT_TRUE(starting["progress"].is_object());
  EXPECT_FALSE(starting.contains("activeDocument"));
  fusion.control("resume_fusion");
}

TEST(fusion_state, TellsItsHistoryWithoutFusion) {
  const TemporaryProgram program;
  // Every fifth line is broken (4, 9, 14, 19, 24), which leaves 20 good ones, the last of them 23.
  // Broken lines take no place in the list.
  for (int i = 0; i < 25; ++i)
    ASSERT_EQ(append_line(program.settings_dir() / "focus-events.jsonl",
                          i % 5 == 4 ? "{broken" : json_text(Json::object({{"at", i}}))),
              "");
  const Json state = program.run("state");
  EXPECT_EQ(state["focusEvents"].size(), 20u);
  EXPECT_EQ(state["focusEvents"][19]["at"], Json(23));
  EXPECT_EQ(state["output"], Json(R"({"running":false})"));
}
