// What the person at the desktop sees while a verb keeps Fusion busy.

#include <gtest/gtest.h>

#include "core/base/members.h"
#include "core/desktop/taskbar.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "tests/support/eventually.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Runs a slow verb against the simulated Fusion and reads back which taskbar states the agent was
// asked for. The program is built on the simulator, so that has to be declared first.
class Activity : public testing::Test {
 protected:
  /// The states of the taskbar's progress, as they were asked for.
  std::vector<std::string> progress() const {
    std::vector<std::string> states;
    for (const Json& request : fusion.asked("agent", "desktop_taskbar"))
      if (const Json& state = request["args"]["progress"]["state"]; state.is_text()) states.push_back(state.as_text());
    return states;
  }

  /// Returns when the indicator's thread, which holds the program, has ended too.
  void run_slow_verb() const {
    // The indicator's thread shares ownership of the program, so the count falls back to this
    // number only once the thread has let go. It must be taken before the verb starts.
    const long users = program.program().use_count();
    // Drops what was recorded earlier, so that progress() tells of this run alone.
    fusion.control("forget");
    EXPECT_TRUE(program.run("get_app_state")["success"].is_true());
    while (program.program().use_count() > users) sleep_secs(1);
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

TEST_F(Activity, ShowsOnTheTaskbarWhileTheVerbLasts) {
  fusion.is_slow_on("get_app_state", 8);
  run_slow_verb();
  const std::vector<std::string> states = progress();
  // At least one request shows the progress and one takes it away.
  ASSERT_GE(states.size(), 2u);
  EXPECT_EQ(states.front(), "normal");
  EXPECT_EQ(states.back(), "none");

  // A state set by a task beforehand keeps the indicator from asking for any of its own.
  HandlerContext context = program.context();
  taskbar_progress(context, "normal", 40);
  run_slow_verb();
  EXPECT_TRUE(progress().empty()) << "a long task's progress stays";

  // The task's progress has to go first, or the empty list below would not prove that the setting
  // works.
  taskbar_progress(context, "none");
  ASSERT_EQ(prefs_set(program.settings_dir(), "activityIndicator", "off"), "");
  run_slow_verb();
  EXPECT_TRUE(progress().empty());
}

TEST_F(Activity, ClearsWhatADeclinedUploadPromptLeftOnTheTaskbar) {
  fusion.shows_dialog("upload_in_progress");
  EXPECT_TRUE(program.run("dismiss_blocking_dialogs")["uploadStillActive"].is_true());
  fusion.is_slow_on("get_app_state", 8);
  run_slow_verb();
  // The clearing may arrive after the verb has ended, hence the wait.
  EXPECT_TRUE(eventually([&] { return !progress().empty() && progress().back() == "none"; }));
}

TEST_F(Activity, NamesTheFileInABannerAroundTheCommand) {
  const Json args = Json::object({{"filePath", "C:\\work\\Preamp.step"}});
  program.run("import_step", args);
  std::vector<std::string> seen;
  for (const Json& request : fusion.control("asked", Json::object({{"where", "addin"}}))["asked"].items()) {
    const Json& banner = request["args"];
    if (request["command"] == Json("import_step")) seen.push_back("the command");
    if (request["command"] == Json("activity_banner"))
      seen.push_back(text_member(banner, "title", "hidden") + banner["detail"].as_text());
  }
  // The banner is up before the command begins and goes after it, and it names the file without
  // its folder.
  EXPECT_EQ(Json(seen), Json::array({"Importing STEP Preamp.step", "the command", "hidden"}));

  fusion.control("forget");
  // Sent straight through the context and not run as a verb, the command brings no banner.
  program.context().addin("import_step", args);
  EXPECT_TRUE(fusion.asked("addin", "activity_banner").empty()) << "a task's own banner stays";
}
