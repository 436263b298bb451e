// Verbs on updates that Fusion offers.

#include <gtest/gtest.h>

#include "core/desktop/driving.h"
#include "core/desktop/windows.h"
#include "core/records/settings.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

// Checks the verb that stores whether updates of Fusion are taken, and the verb that checks for an
// offered update and applies it. The preference links them: once it is off, applying is refused.
// An offer is a dialog shown by the simulator, and its recorded answers tell whether a button was
// really clicked.
TEST(fusion_set_auto_update, Remembers) {
  const TemporaryProgram program;
  const auto set = [&](const Json& args) { return program.run("fusion_set_auto_update", args)["autoUpdateFusion"]; };
  EXPECT_EQ(set(Json::object()), Json(true));
  EXPECT_EQ(set(Json::object({{"enabled", "false"}})), Json(false));
  // Switched off before each value, so that the true that follows can't be left over from the
  // round before.
  for (const Json& on : {Json(1), Json("yes")}) {
    EXPECT_EQ(set(Json::object({{"enabled", false}})), Json(false));
    EXPECT_EQ(set(Json::object({{"enabled", on}})), Json(true)) << on;
  }
  EXPECT_EQ(set(Json::object({{"enabled", 0}})), Json(false));
  EXPECT_EQ(set(Json::object({{"enabled", nullptr}})), Json(false));
  // Updates are taken unless it is `false`, so that is what the verb tells.
  ASSERT_EQ(prefs_set(program.settings_dir(), "autoUpdateFusion", 0), "");
  // The 0 was written straight to the preferences and counts as on, whereas a 0 given to the verb
  // above switched updates off.
  EXPECT_EQ(set(Json::object()), Json(true));
  std::filesystem::remove(program.settings_dir() / "prefs.json");
  // A directory in the place of the file makes writing fail. The file has to be removed first to
  // make room for it.
  std::filesystem::create_directory(program.settings_dir() / "prefs.json");
  EXPECT_EQ(program.run("fusion_set_auto_update", Json::object({{"enabled", true}}))["errorCode"],
            Json("write_failed"));
}

// Whether an offer is taken depends on what its button does: one that ends Fusion waits while a
// document is open, one that downloads goes ahead.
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
  // The deferred dialog is closed unanswered, so that the next check sees just the new offer.
  fusion.control("close_window", Json::object({{"hwnd", hwnd}}));

  // This one only downloads, whoever works here.
  fusion.shows_dialog("update_offer");
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"focus", *fusion_windows(context).main}}));
  // Together with the focus on Fusion's main window this makes both the user and an agent look
  // busy, which must not hold back a download.
  record_driving_verb(context);
  const Json applied = update("apply");
  EXPECT_TRUE(applied["applied"].is_true()) << applied;
  EXPECT_EQ(fusion.dialog_answers(), "update_offer: Update Now\n");
  EXPECT_TRUE(update("apply")["offered"].is_false()) << "it was taken";

  // The same kind of offer was taken a moment ago, so the preference alone makes the difference.
  program.run("fusion_set_auto_update", Json::object({{"enabled", false}}));
  fusion.shows_dialog("update_offer");
  EXPECT_EQ(update("apply")["why"], Json("user opted out (sticky pref autoUpdateFusion=false)"));
}
