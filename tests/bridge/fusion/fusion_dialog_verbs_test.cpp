// Verbs that work Fusion's Preferences dialog, and its offers of an update.

#include <gtest/gtest.h>

#include "core/desktop/driving.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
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
  for (const bool changes : {true, false}) {
    const Json reply = program.run("fusion_mcp_enable");
    EXPECT_TRUE(reply["on"].is_true()) << reply;
    EXPECT_EQ(reply["mutated"], Json(changes));
  }
  EXPECT_TRUE(program.run("fusion_mcp_status")["on"].is_true());
}

TEST(fusion_tool_update, TakesAnUpdateWhenNobodyIsDisturbed) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto update = [&](const char* action) {
    return program.run("fusion_tool_update", Json::object({{"action", action}}));
  };
  EXPECT_EQ(update("install")["errorCode"], Json("bad_args"));
  const Json none = update("check");
  EXPECT_TRUE(none["current"].is_text());
  EXPECT_TRUE(none["updateOffered"].is_false());

  // This one restarts Fusion, which has a document open.
  const std::int64_t hwnd = fusion.shows_dialog("update_offer", *parse_json(R"({"buttons": ["Restart Now"]})"));
  EXPECT_EQ(update("check")["offered"], Json("Restart Now"));
  EXPECT_EQ(update("apply")["why"], Json("exit-class update button deferred: 1 document(s) open"));
  EXPECT_EQ(fusion.dialog_answers(), "");
  fusion.control("close_window", Json::object({{"hwnd", hwnd}}));

  // This one only downloads.
  fusion.shows_dialog("update_offer");
  HandlerContext context = program.context();
  record_driving_verb(context);
  const Json applied = update("apply");
  EXPECT_TRUE(applied["applied"].is_true()) << applied;
  EXPECT_EQ(fusion.dialog_answers(), "update_offer: Update Now\n");
  EXPECT_TRUE(update("apply")["offered"].is_false()) << "it was taken";

  program.run("fusion_set_auto_update", Json::object({{"enabled", false}}));
  fusion.shows_dialog("update_offer");
  EXPECT_EQ(update("apply")["why"], Json("user opted out (sticky pref autoUpdateFusion=false)"));
}
