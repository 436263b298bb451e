// Verbs that work Fusion's Preferences dialog.

#include <gtest/gtest.h>

#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

// Follows one dialog through several calls: each call finds it as the one before left it, so the
// order matters.
TEST(fusion_prefs_open, ShowsAPageAndKeepsItOpen) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // With no dialog there is nothing to close, and the reply says so.
  EXPECT_EQ(program.run("fusion_prefs_close")["closed"], Json(false));
  // Spaces and capitals don't matter. The steps show that `general` is expanded before `api` is
  // selected.
  const Json opened = program.run("fusion_prefs_open", Json::object({{"section", " API "}}));
  EXPECT_EQ(json_text(opened["steps"]), R"(["opened Preferences","expanded general","selected api"])") << opened;
  EXPECT_TRUE(opened["shotId"].is_text());
  EXPECT_EQ(program.run("fusion_prefs_open", Json::object({{"section", "mcp"}}))["error"],
            Json("Unknown section 'mcp'."));
  // The refused section left the dialog open, so opening it again without a section takes no step.
  EXPECT_EQ(program.run("fusion_prefs_open")["steps"].size(), 0u);

  // Silence of the desktop doesn't show that the dialog has gone.
  fusion.drops_the_connection_on("desktop_enum_windows", "agent");
  EXPECT_TRUE(program.run("fusion_prefs_close")["success"].is_false());
  fusion.control("clear_faults");
  // Can only be true if the dialog outlived the failed call above.
  EXPECT_TRUE(program.run("fusion_prefs_close", Json::object({{"save", false}}))["closed"].is_true());
}

TEST(fusion_prefs_open, GoesOnWhereThePersonHasLentAHandButNotInHisOwn) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // Puts the user's focus and input on a window, five seconds after whatever the program did last.
  const auto he_is_at = [&](const Json& hwnd) {
    sleep_secs(5);
    fusion.control("user", Json::object({{"focus", hwnd}, {"works_on", true}}));
  };
  // He works in the dialog that the program opened, so the program may still turn the page and
  // save.
  he_is_at(program.run("fusion_prefs_open")["hwnd"]);
  const Json page = program.run("fusion_prefs_open", Json::object({{"section", "api"}}));
  EXPECT_TRUE(page["success"].is_true()) << page;
  const Json closed = program.run("fusion_prefs_close");
  EXPECT_TRUE(closed["saved"].is_true()) << closed;

  he_is_at(program.run("window_info")["hwnd"]);
  // This dialog wasn't opened by the program, so neither verb may touch it, not even to close it.
  he_is_at(fusion.shows_dialog("settings_dialog_cancel", Json::object({{"title", "Preferences"}})));
  for (const char* verb : {"fusion_prefs_open", "fusion_prefs_close"})
    EXPECT_EQ(program.run(verb)["errorCode"], Json("preferences_open")) << verb;
}

TEST(fusion_mcp_enable, TurnsTheServerOnAndNeverOff) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  program.run("fusion_prefs_open");  // half edited, for all that anybody knows
  // An open dialog is refused rather than used, because saving it would also save whatever else
  // was changed in it.
  EXPECT_EQ(program.run("fusion_mcp_enable")["errorCode"], Json("preferences_open"));
  program.run("fusion_prefs_close", Json::object({{"save", false}}));
  // The first call turns the server on. The second finds it on and has to report that it changed
  // nothing.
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
  // Clicks fail from here on. The dialog still opens, but its page can't be selected, so `steps`
  // ends after the first.
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_click"}}));
  const Json opened = program.run("fusion_prefs_open", Json::object({{"section", "api"}}));
  EXPECT_TRUE(opened["success"].is_false()) << opened;
  EXPECT_EQ(opened["steps"], Json::array({"opened Preferences"}));
  // The dialog is still there, so the reply may claim neither success nor saving, and it has
  // nothing to narrate.
  const Json stuck = program.run("fusion_prefs_close");
  EXPECT_TRUE(stuck["success"].is_false() && stuck["saved"].is_false() && stuck["narrate"].is_null()) << stuck;
  fusion.control("clear_faults");
  // Closing without `save` saves by default.
  EXPECT_TRUE(program.run("fusion_prefs_close")["saved"].is_true());
}
