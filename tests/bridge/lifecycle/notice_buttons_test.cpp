// Each button of the program's notices does what it says, or another notice says why it can't be done.

#include <gtest/gtest.h>

#include <thread>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/janitor.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/restart_policy.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/bridge/open_design.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Runs the program against a simulated Fusion, brings it to put up notices, presses their buttons
// and reads the outcome from the process ids, the latest notice and the answers of verbs. One
// fixture hangs Fusion, the other starts it without its add-in. The simulator holds the state that
// the program, the pretended user and a second program share. A notice has to stand before press()
// can answer it, so tests first provoke one and then press. Work that goes on after a press is
// awaited with eventually().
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
  /// For a program that is started after this one, which goes on here, too.
  void hand_records_to(const TemporaryProgram& successor) const {
    // The successor gets a settings directory of its own, and the directory is set first because
    // the copy goes there. What it receives is a snapshot: whatever the first program records
    // later doesn't reach it, so hand over after the records that a test relies on are written.
    successor.program()->gates = addin_gates();
    successor.program()->settings_dir = fusion.home() / "successor";
    std::filesystem::copy(program.settings_dir(), successor.settings_dir(), std::filesystem::copy_options::recursive);
  }
  /// Of the latest notice that stands, or of the one with that id.
  void press(const char* button, const Json& id = {}) const {
    // The test fails here if no notice took the answer, so a press can't be lost unseen. Without
    // an id, null is sent.
    EXPECT_TRUE(fusion.control("answer_notice", Json::object({{"button", button}, {"id", id}}))["answered"].is_true());
  }

  // The simulator has to be declared before the program: members are initialized in this order and
  // the program is built from it. They are destroyed in reverse, so the program goes first.
  const Simulator fusion;
  const TemporaryProgram program;
};

class HungFusion : public NoticeButtons {
 protected:
  // Counts the notices before the hang, so that one from an earlier hang isn't taken for the new
  // one. It then asks up to 30 times, since a single question need not bring the notice. A failed
  // ASSERT leaves this helper but not the test that called it.
  void hang_until_the_user_is_asked() const {
    const std::size_t before = notices();
    fusion.control("hang_fusion");
    Json answer;
    for (int look = 0; look < 30 && notices() == before; ++look) answer = ask();
    ASSERT_TRUE(contains(last_notice(), "End and restart Fusion")) << answer;
  }
  // Waits until a question succeeds, so that whatever follows starts from a Fusion that responds.
  void resume() const {
    fusion.control("resume_fusion");
    EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
  }
};

class FusionWithoutAddin : public NoticeButtons {
 protected:
  // Leaves Fusion running with a changed document and with a notice standing, for the tests may
  // press a button at once. The checks are EXPECT because ASSERT can't return from a constructor.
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
    // Both sweeps share one state, as successive rounds of a loop would, so the second knows what
    // the first has noted.
    JanitorState state;
    for (int sweep = 0; sweep < 2; ++sweep) janitor_sweep(context, state);
    EXPECT_EQ(ask()["errorCode"], Json("blocked_by_dialog"));
    const std::optional<SavePrompt> prompt = save_prompt_find(context);
    EXPECT_TRUE(prompt) << "it is the user's";
    // Returns 0 if the question is gone, so that the test goes on with a recorded failure and
    // doesn't read an empty optional.
    return prompt ? prompt->hwnd : 0;
  }
  // Clicks as the user in a window of Fusion, whereas press() answers a notice of the program.
  void answer(std::int64_t question, const char* button) const {
    fusion.control("user", Json::object({{"hwnd", question}, {"click", button}}));
  }
};

}  // namespace

TEST_F(HungFusion, IsEndedOrWaitedForAsTheUserSays) {
  open_changed_document(fusion, "preamp");
  // Asked before the hang, because a Fusion that hangs can't tell any more what is open.
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  const std::vector<std::uint32_t> first = pids();

  hang_until_the_user_is_asked();
  press("Keep waiting");
  sleep_secs(10);
  // A recovery copy of the changed document means that ending Fusion would lose nothing. The
  // answer to keep waiting must still hold.
  const std::filesystem::path kept =
      program.program()->host->local_dir() / "Autodesk" / "Autodesk Fusion 360" / "A" / "CrashRecovery" / "preamp.f3d";
  ASSERT_EQ(write_file(kept, "his"), "");
  const Json waiting = ask();
  EXPECT_TRUE(waiting["restartAttempted"].is_false()) << "nothing would be lost, but he waits: " << waiting;
  // Removed so that something is at stake again; otherwise the next hang might end in a restart
  // without the notice that is awaited below.
  std::filesystem::remove(kept);

  resume();
  hang_until_the_user_is_asked();  // though it is less than 15 minutes since
  // Fusion recovers before the button is pressed. The press comes too late, so the notice must
  // report that and the process ids must stay the same.
  resume();
  press("End and restart Fusion");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "Fusion has responded again"); }));
  EXPECT_EQ(pids(), first);

  hang_until_the_user_is_asked();
  sleep_secs(700);  // he is at lunch, and no agent posts anything
  // Posts to the add-in on a second thread while the button is pressed on this one. The thread
  // joins at the end of the test, before the objects that it refers to are destroyed.
  const std::jthread janitor([&] {
    HandlerContext context = program.context();
    addin_post(context, "document_info", Json::object(), 100);
  });
  sleep_secs(10);
  press("End and restart Fusion");
  // The list is empty between the end of the old process and the start of the new one, and empty
  // differs from the first list, too. Hence both conditions.
  EXPECT_TRUE(eventually([&] { return !pids().empty() && pids() != first; }));
  EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
}

TEST_F(HungFusion, IsLeftToTheUserWhoMayHaveWorkedInIt) {
  const std::string file = path_text(fusion.home() / "amp.brd");
  ASSERT_EQ(write_file(file, routed_board()), "");
  const Json amp = program.run("open_board", Json::object({{"filePath", file}}))["data"]["documentId"];
  // With the board saved, the user's recent input is what remains to ask about.
  EXPECT_TRUE(program.run("save_to_cloud", Json::object({{"documentId", amp}}))["success"].is_true());
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  const std::vector<std::uint32_t> first = pids();
  fusion.control("user", Json::object({{"idle", 0}}));  // nobody has seen where
  hang_until_the_user_is_asked();
  EXPECT_TRUE(contains(last_notice(), "Fusion has not told which")) << last_notice();
  press("End and restart Fusion");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "These documents were open: amp"); }));
  EXPECT_NE(pids(), first);

  EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
  fusion.control("user", Json::object({{"idle", 0}}));
  hang_until_the_user_is_asked();
  fusion.control("kill_fusion");  // he is quicker, and starts it himself
  // The notice still stands for the process that was killed. Pressing its button now must not end
  // the one that the user has started since.
  fusion.control("start_fusion", Json::object({{"start_seconds", 0}, {"wait", 6000}}));
  const std::vector<std::uint32_t> his = pids();
  press("End and restart Fusion");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "nothing was ended"); }));
  EXPECT_EQ(pids(), his);
}

TEST_F(HungFusion, IsRestartedOrAskedAboutWhileCallersOnlyPollReadiness) {
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());  // nothing in it would be lost
  const std::vector<std::uint32_t> first = pids();
  fusion.control("hang_fusion");
  // No other verb is called here, so polling readiness alone must get the hung Fusion replaced.
  EXPECT_TRUE(eventually([&] { return program.run("fusion_readiness")["ready"].is_true(); }));
  EXPECT_NE(pids(), first);

  open_changed_document(fusion, "preamp");
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  const std::vector<std::uint32_t> restarted = pids();
  fusion.control("hang_fusion");
  // Each poll must also report that Fusion isn't ready. With a changed document open, polling
  // leads to the question and not to a restart.
  EXPECT_TRUE(eventually([&] {
    EXPECT_FALSE(program.run("fusion_readiness")["ready"].is_true());
    return contains(json_text(fusion.control("state")["notices"]), "End and restart Fusion");
  }));
  EXPECT_EQ(pids(), restarted);
}

TEST_F(HungFusion, IsAskedAboutOnceUntilTheUserAnswersAlsoByTheNextProgram) {
  for (const char* name : {"preamp", "amp"}) open_changed_document(fusion, name);
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  hang_until_the_user_is_asked();
  const std::size_t asked = notices();
  // Asks until the hang is reported, at most 30 times, and then checks that neither a restart was
  // tried nor the number of notices has grown.
  const auto nobody_asks_again = [&](const TemporaryProgram& asking) {
    Json answer;
    for (int look = 0; look < 30 && answer["errorCode"] != Json("fusion_host_hung"); ++look)
      answer = asking.run("fusion_get_app_state");
    EXPECT_TRUE(answer["restartAttempted"].is_false()) << answer;
    EXPECT_EQ(notices(), asked);
  };
  // 1000 seconds are more than the 15 minutes mentioned above, so it isn't a short interval that
  // keeps the question from being repeated.
  sleep_secs(1000);
  nobody_asks_again(program);
  press("Keep waiting");
  // Leaves time for the answer to be recorded before the records are copied.
  sleep_secs(20);
  const TemporaryProgram successor(fusion);
  hand_records_to(successor);
  nobody_asks_again(successor);
  HandlerContext context = successor.context();
  // Fusion still hangs, so the successor can know these names from the records that it was handed.
  EXPECT_EQ(unsaved_documents(context), (std::vector<std::string>{"preamp", "amp"}));
}

TEST_F(FusionWithoutAddin, AsksTheUserAboutWhatWasNeverSavedAndIsRestarted) {
  const std::vector<std::uint32_t> first = pids();
  press("Save and restart");
  // Cancelling Fusion's own question calls off the restart that the notice's button began.
  answer(question_for_user(), "Cancel");
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "Fusion was not restarted"); }));
  EXPECT_EQ(pids(), first);

  const Json older = fusion.control("state")["notices"].items().back()["id"];
  const std::filesystem::path record = program.settings_dir() / "addin_restart_toast.json";
  // The notice is on the desktop before it is on the record, and the one before is still to be taken off it.
  EXPECT_TRUE(eventually([&] {
    const Json noted = read_json_file(record).value_or(Json());
    return noted["id"] == older && noted["standing"].members().size() == 1;
  }));
  // Has to come after the wait above, or a late write would bring the record back and the next
  // question might raise no new notice.
  std::filesystem::remove(record);  // as if that were long ago
  const std::size_t before = notices();
  EXPECT_EQ(ask()["errorCode"], Json("addin_restart_required"));
  EXPECT_TRUE(eventually([&] { return notices() > before; }));
  press("Save and restart");
  answer(question_for_user(), "Save");
  EXPECT_TRUE(eventually([&] { return ask()["success"].is_true(); }));
  EXPECT_NE(pids(), first);
  EXPECT_TRUE(eventually([&] { return contains(last_notice(), "These documents were open: preamp"); }))
      << "he may have pressed Don't Save: " << last_notice();

  const std::vector<std::uint32_t> restarted = pids();
  // Answers the first notice by its id after the second one has led to the restart. It must
  // explain itself and leave the new process alone.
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
  // With the notice closed and the user long idle, the start goes further than before and is
  // stopped by the unsaved document instead.
  EXPECT_EQ(start(), Json("unsaved_work")) << "it was to be closed";

  HandlerContext context = program.context();
  // The user is back at Fusion's main window, so the start is held off again before it gets to the
  // unsaved work.
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  EXPECT_EQ(start(), Json("addin_restart_required"));
}

TEST_F(FusionWithoutAddin, IsLeftToTheUserWhoAnswersTheProgramsSuccessor) {
  const TemporaryProgram successor(fusion);
  hand_records_to(successor);
  const std::filesystem::path record = successor.settings_dir() / "addin_restart_toast.json";
  ASSERT_EQ(update_json_file(record,
                             [](Json& noted) {
                               // Loops over a copy, since the entries of the original are changed
                               // on the way. Each is set back by 50000 seconds, almost 14 hours.
                               for (const auto& [id, notice] : Json(noted["standing"]).members())
                                 noted.member("standing").member(id).set("at", now_secs() - 50000);
                             }),
            "")
      << "it has stood overnight";
  HandlerContext context = successor.context();
  // The successor takes up a notice that the first program raised, known to it from the copied
  // record. The answer must then end up in the successor's own settings.
  await_restart_choices(context);
  press("I'll handle it");
  EXPECT_TRUE(eventually([&] { return user_holds_restart(successor.settings_dir()); }));
  EXPECT_TRUE(eventually([&] { return (*read_json_file(record))["standing"].empty(); }));
}
