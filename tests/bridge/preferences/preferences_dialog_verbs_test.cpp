// Verbs that work Fusion's Preferences dialog.

#include <gtest/gtest.h>

#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(fusion_prefs_open, ShowsAPageAndKeepsItOpen) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  EXPECT_EQ(program.run("fusion_prefs_close")["closed"], Json(false));
  const Json opened = program.run("fusion_prefs_open", Json::object({{"section", " API "}}));
  EXPECT_EQ(json_text(opened["steps"]), R"(["opened Preferences","expanded general","selected api"])") << opened;
  EXPECT_TRUE(opened["shotId"].is_text());
  EXPECT_EQ(program.run("fusion_prefs_open", Json::object({{"section", "mcp"}}))["error"],
            Json("Unknown section 'mcp'."));
  EXPECT_EQ(program.run("fusion_prefs_open")["steps"].size(), 0u);

  // Silence of the desktop doesn't show that the dialog has gone.
  fusion.drops_the_connection_on("desktop_enum_windows", "agent");
  EXPECT_TRUE(program.run("fusion_prefs_close")["success"].is_false());
  fusion.control("clear_faults");
  EXPECT_TRUE(program.run("fusion_prefs_close", Json::object({{"save", false}}))["closed"].is_true());
}

TEST(fusion_mcp_enable, TurnsTheServerOnAndNeverOff) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  program.run("fusion_prefs_open");  // half edited, for all that anybody knows
  EXPECT_EQ(program.run("fusion_mcp_enable")["errorCode"], Json("preferences_open"));
  program.run("fusion_prefs_close", Json::object({{"save", false}}));
  for (const bool changes : {true, false}) {
    const Json reply = program.run("fusion_mcp_enable");
    EXPECT_TRUE(reply["on"].is_true()) << reply;
    EXPECT_EQ(reply["mutated"], Json(changes));
  }
  const Json status = program.run("fusion_mcp_status");
  EXPECT_TRUE(status["on"].is_true());
  EXPECT_EQ(status["tools"][0]["name"], Json("get_active_document")) << status;
}

TEST(fusion_prefs_close, SaysSavedOnlyWhenTheDialogHasGone) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_click"}}));
  const Json opened = program.run("fusion_prefs_open", Json::object({{"section", "api"}}));
  EXPECT_TRUE(opened["success"].is_false()) << opened;
  EXPECT_EQ(opened["steps"], Json::array({"opened Preferences"}));
  const Json stuck = program.run("fusion_prefs_close");
  EXPECT_TRUE(stuck["success"].is_false() && stuck["saved"].is_false() && stuck["narrate"].is_null()) << stuck;
  fusion.control("clear_faults");
  EXPECT_TRUE(program.run("fusion_prefs_close")["saved"].is_true());
}
