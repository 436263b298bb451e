// Each button of the program's notices does what it says, or another notice says why it can't be done.

#include <gtest/gtest.h>

#include <thread>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/janitor.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/restart_policy.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class NoticeButtons : public testing::Test {
 protected:
  explicit NoticeButtons(Simulator::Fusion state = Simulator::Fusion::running, double speed = 100)
      : fusion(state, speed), program(fusion) {
    program.program()->gates = addin_gates();
  }

  Json ask() const { return program.run("fusion_get_app_state"); }
  std::vector<std::uint32_t> pids() const { return program.program()->host->fusion_pids(); }
  std::size_t notices() const { return fusion.control("state")["notices"].size(); }
  std::string last_notice() const { return json_text(fusion.control("state")["notices"].items().back()); }
  /// Of the latest notice that stands, or of the one with that id.
  void press(const char* button, const Json& id = {}) const {
    EXPECT_TRUE(fusion.control("answer_notice", Json::object({{"button", button}, {"id", id}}))["answered"].is_true());
  }

  const Simulator fusion;
  const TemporaryProgram program;
};

class HungFusion : public NoticeButtons {
 protected:
  void hang_until_the_user_is_asked() const {
    const std::size_t before = notices();
    fusion.control("hang_fusion");
    Json answer;
    for (int look = 0; look < 30 && notices() == before; ++look) answer = ask();
    ASSERT_TRUE(contains(last_notice(), "End and restart Fusion")) << answer;
  }
  void resume() const {
    fusion.control("resume_fusion");
    EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
  }
};

class FusionWithoutAddin : public NoticeButtons {
 protected:
  FusionWithoutAddin() : NoticeButtons(Simulator::Fusion::closed, 40) {
    fusion.starts_fusion_without_addin();
    open_changed_document(fusion, "preamp");
    sleep_secs(200);
    EXPECT_EQ(ask()["errorCode"], Json("addin_restart_required"));
  }

  /// Waits for Fusion's question about saving, and looks whether it stays, whoever comes by.
  std::int64_t question_for_user() const {
    HandlerContext context = program.context();
    EXPECT_TRUE(eventually([&] { return save_prompt_find(context).has_value(); }));
    context.send_addin_commands_with(ungated_addin(context, 30));  // as in the janitor's loop
    JanitorState state;
    for (int sweep = 0; sweep < 2; ++sweep) janitor_sweep(context, state);
    EXPECT_EQ(ask()["errorCode"], Json("blocked_by_dialog"));
    const std::optional<SavePrompt> prompt = save_prompt_find(context);
    EXPECT_TRUE(prompt) << "it is the user's";
    return prompt ? prompt->hwnd : 0;
  }
  void answer(std::int64_t question, const char* button) const {
    fusion.control("user", Json::object({{"hwnd", question}, {"click", button}}));
  }
};

}  // namespace

TEST_F(HungFusion, IsEndedOrWaitedForAsTheUserSays) {
  open_changed_document(fusion, "preamp");
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  const std::vector<std::uint32_t> first = pids();

  hang_until_the_user_is_asked();
  press("Keep waiting");
  sleep_secs(10);
  const std::filesystem::path kept =
      program.program()->host->local_dir() / "Autodesk" / "Autodesk Fusion 360" / "A" / "CrashRecovery" / "preamp.f3d";
  ASSERT_EQ(write_file(kept, "his"), "");
  const Json waiting = ask();
  EXPECT_TRUE(waiting["restartAttempted"].is_false()) << "nothing would be lost, but he waits: " << waiting;
  std::filesystem::remove(kept);

  resume();
  hang_until_the_user_is_asked();  // though it is less than 15 minutes since
  resume();
  press("End and restart Fusion");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "Fusion has responded again"); }));
  EXPECT_EQ(pids(), first);

  hang_until_the_user_is_asked();
  sleep_secs(700);  // he is at lunch, and no agent posts anything
  const std::jthread janitor([&] {
    HandlerContext context = program.context();
    addin_post(context, "document_info", Json::object(), 100);
  });
  sleep_secs(10);
  press("End and restart Fusion");
  EXPECT_TRUE(eventually([&] { return !pids().empty() && pids() != first; }));
  EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
}

TEST_F(FusionWithoutAddin, AsksTheUserAboutWhatWasNeverSavedAndIsRestarted) {
  const std::vector<std::uint32_t> first = pids();
  press("Save and restart");
  answer(question_for_user(), "Cancel");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "Fusion was not restarted"); }));
  EXPECT_EQ(pids(), first);

  const Json older = fusion.control("state")["notices"].items().back()["id"];
  std::filesystem::remove(program.settings_dir() / "addin_restart_toast.json");  // as if that were long ago
  EXPECT_EQ(ask()["errorCode"], Json("addin_restart_required"));
  press("Save and restart");
  answer(question_for_user(), "Save");
  EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
  EXPECT_NE(pids(), first);

  const std::vector<std::uint32_t> restarted = pids();
  press("Save and restart", older);
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "Fusion needs no restart any more"); }));
  EXPECT_EQ(pids(), restarted);
}

TEST_F(FusionWithoutAddin, IsNotRestartedByAStartWhileTheUserIsAskedOrWorksInIt) {
  const auto start = [&] { return program.run("fusion_start")["errorCode"]; };
  fusion.control("user", Json::object({{"idle", 3600}}));
  EXPECT_EQ(start(), Json("addin_restart_required"));
  press("");  // he only closes the notice
  sleep_secs(20);
  EXPECT_EQ(start(), Json("unsaved_work")) << "it was to be closed";

  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  EXPECT_EQ(start(), Json("addin_restart_required"));
}

TEST_F(FusionWithoutAddin, IsLeftToTheUserWhoAnswersTheProgramsSuccessor) {
  const TemporaryProgram successor(fusion);
  const char* const record = "addin_restart_toast.json";
  successor.program()->settings_dir = fusion.home() / "successor";  // the first one goes on, and hears the answer, too
  std::filesystem::create_directory(successor.settings_dir());
  std::filesystem::copy_file(program.settings_dir() / record, successor.settings_dir() / record);
  HandlerContext context = successor.context();
  await_restart_choices(context);
  press("I'll handle it");
  EXPECT_TRUE(eventually([&] { return user_holds_restart(successor.settings_dir()); }));
  EXPECT_TRUE(eventually([&] { return (*read_json_file(successor.settings_dir() / record))["standing"].empty(); }));
}
