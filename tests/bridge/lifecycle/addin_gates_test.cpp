// One verb that needs the add-in travels through all gates, in each state that
// Fusion can be in: real processes on a simulated desktop.

#include <gtest/gtest.h>

#include <functional>
#include <future>

#include "bridge/catalog.h"
#include "core/answer_due.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/state.h"
#include "core/lifecycle/timeout_diagnosis.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/bridge/open_design.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/own_variables.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// The program as it is after its start.
class StartedProgram : public TemporaryProgram {
 public:
  // Puts the gates before the add-in's commands, as the start of the program does. A test can
  // still take one away, to see what the gate behind it does alone.
  explicit StartedProgram(const Simulator& desktop) : TemporaryProgram(desktop) { program()->gates = addin_gates(); }

  // Asks with one plain verb that needs the add-in. What the gates make of the state of Fusion
  // shows in its reply, so most tests here need no other verb.
  Json ask(const Json& args = Json::object()) const { return run("fusion_get_app_state", args); }
  // Empty when the reply has no error code, as after a success.
  std::string error_code(const Json& args = Json::object()) const { return ask(args)["errorCode"].as_text(); }
};

/// The first error code that doesn't tell the caller to wait.
std::string code_after_waiting(const std::function<Json()>& ask) {
  // Starts with the code to wait on, so it asks at least once. After 30 replies it gives up and
  // returns the busy code, which then fails the caller's comparison. An empty result means that
  // the verb got through.
  std::string code = "fusion_addin_busy";
  for (int look = 0; look < 30 && code == "fusion_addin_busy"; ++look) code = ask()["errorCode"].as_text();
  return code;
}

void expect_others_untouched(const Simulator& desktop) {
  EXPECT_TRUE(desktop.control("state")["touched"].empty()) << desktop.control("state")["touched"];
}

}  // namespace

TEST(addin_gates, OpenAClosedFusion) {
  const Simulator desktop(Simulator::Fusion::closed);
  const StartedProgram program(desktop);
  // Must come first: the reply tells that Fusion is closed and leaves it so, and the next two
  // requests then have something to open.
  EXPECT_EQ(program.error_code(Json::object({{"noAutoStart", true}})), "fusion_not_running");
  // Two requests meet a closed Fusion at the same time, and between them they may launch it once.
  // The test can't know which is first, so it accepts two outcomes for its own.
  std::future<Json> other = std::async(std::launch::async, [&] { return program.run("fusion_start"); });
  // It opens Fusion itself, or finds it on its way up: whichever request came first.
  const Json first = program.ask();
  EXPECT_TRUE(first["success"].is_true() || first["errorCode"] == Json("fusion_starting")) << first;
  // Waits for the other request, so Fusion is up when the verb is asked again.
  EXPECT_TRUE(other.get()["success"].is_true());
  EXPECT_TRUE(program.ask()["success"].is_true());
  EXPECT_EQ(desktop.dialog_answers(), "") << "it was launched twice";
  // A Fusion that crashed is opened again without being asked for, in contrast to one that the
  // user has closed. The last entry of the ledger tells that the program did it.
  desktop.control("crash_fusion");
  EXPECT_TRUE(program.ask()["success"].is_true());
  EXPECT_EQ(ledger_since(program.settings_dir(), 0).back()["action"], Json("fusion_auto_started"));
  expect_others_untouched(desktop);
}

TEST(addin_gates, LetTheUserBringBackWhatACrashLeft) {
  const Simulator fusion;
  const StartedProgram program(fusion);
  EXPECT_TRUE(program.ask()["success"].is_true());
  // Leaves a recovered document behind. To start Fusion without its question about it, the program
  // moves the file away and notes in the ledger where from and where to.
  fusion.control("crash_fusion", Json::object({{"unsaved", Json::array({"amp"})}}));
  EXPECT_TRUE(program.ask()["success"].is_true()) << "after a crash, it is started";
  const Json moved = ledger_since(program.settings_dir(), 0, 1 << 20)[0];
  ASSERT_EQ(moved["action"], Json("rescued_work_moved")) << moved;

  // He does what the notice says.
  fusion.control("user", Json::object({{"works_on", true}}));
  // Ended while the user was at work, and this time the program doesn't open it again by itself.
  // That leaves him the time to move the file back.
  fusion.control("kill_fusion");
  EXPECT_EQ(program.error_code(), "fusion_not_running");
  const std::filesystem::path kept = moved["folder"].as_text(), back = moved["from"][0].as_text();
  std::filesystem::rename(kept / "amp.f3d", back / "amp.f3d");
  // Asked again with the file in its old place: the verb must neither open Fusion nor move the
  // file a second time, which the last line of the test confirms.
  EXPECT_EQ(program.error_code(), "fusion_not_running");
  fusion.control("start_fusion", Json::object({{"start_seconds", 0}}));
  sleep_secs(20);
  // The dialog about the recovered work now belongs to the user. The one answer on record is from
  // the crash report of the earlier start, so this dialog has been left open.
  EXPECT_EQ(program.error_code(), "blocked_by_dialog") << "it is his";
  EXPECT_EQ(fusion.dialog_answers(), "crash_report: closed\n");
  EXPECT_TRUE(std::filesystem::exists(back / "amp.f3d"));
}

TEST(addin_gates, LeaveAFusionAloneThatIsStartingOrSignedOut) {
  const Simulator desktop(Simulator::Fusion::closed);
  const StartedProgram program(desktop);
  desktop.control("start_fusion", Json::object({{"start_seconds", 100}}));
  const Json starting = program.ask();
  EXPECT_EQ(starting["errorCode"], Json("fusion_starting")) << starting;
  // The start takes 100 seconds, so a reply below 60 was given while it was still going on,
  // without sitting it out.
  EXPECT_LT(starting["progress"]["elapsedSec"].as_int(), 60);

  desktop.control("kill_fusion");
  // Fusion is up at once this time but nobody is signed in. The wait lets it get past the stage
  // where it would count as starting.
  desktop.control("start_fusion", Json::object({{"start_seconds", 0}, {"signed_out", true}}));
  sleep_secs(20);
  EXPECT_EQ(program.error_code(), "needs_signin");
}

TEST(addin_gates, RunACommandWhenTheAddinComesUpAfterTheLastLook) {
  const Simulator fusion(Simulator::Fusion::running, 5);
  const StartedProgram program(fusion);
  // The first five looks at the add-in's health fail, as if it weren't up yet, and the sixth
  // succeeds. The command has to be run then, and not be refused on the strength of the last
  // failed look.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "/health", "kind": "status_500", "times": 5})"));
  const Json reply = program.ask();
  EXPECT_TRUE(reply["success"].is_true()) << reply;
}

TEST(addin_gates, AskBeforeTheyRestartAFusionThatLacksTheAddin) {
  const Simulator desktop(Simulator::Fusion::closed, 20);
  const StartedProgram program(desktop);
  desktop.starts_fusion_without_addin();
  // Long enough that a missing add-in can no longer be put down to a Fusion that is still
  // starting.
  sleep_secs(200);
  // Kept for the comparison below: the same process ids mean that nothing was restarted.
  const std::vector<std::uint32_t> users = program.program()->host->fusion_pids();
  const Json asking = program.ask();
  EXPECT_EQ(asking["errorCode"], Json("addin_restart_required")) << asking;
  // Null says that the unsaved documents are unknown, which is different from an empty list. The
  // key has to be there, so that the caller can tell the user.
  EXPECT_TRUE(asking.contains("unsavedDocuments") && asking["unsavedDocuments"].is_null()) << "nobody knows";
  EXPECT_FALSE(contains(asking["_hint"].as_text(), "most of these end by themselves")) << asking["_hint"];
  EXPECT_TRUE(contains(asking["userMessage"].as_text(), "save your work, close Fusion, and open it again"));
  EXPECT_TRUE(contains(desktop.control("state")["notices"][0]["body"].as_text(), "\"Save and restart\""));
  EXPECT_EQ(program.program()->host->fusion_pids(), users) << "nobody has looked at the documents";
  {
    OwnVariables no_agent;
    no_agent.set("ZURN_DIRECT_API_URL", "");
    EXPECT_TRUE(contains(program.ask()["_hint"].as_text(), "only they can restart this Fusion"));
  }

  // Where only agents work. The verb counts as a long operation itself: it waits for the add-in, and doesn't hold it
  // up.
  ASSERT_EQ(prefs_set(program.settings_dir(), "restartPolicy", "force"), "");
  // With the policy "force" the same state leads to a restart without a question. The verb answers
  // that it has begun and doesn't wait for its end.
  const Json restarting = program.run("fusion_autoroute");
  EXPECT_EQ(restarting["errorCode"], Json("addin_restarting")) << restarting;
  EXPECT_TRUE(restarting["restartStarted"].is_true());
  // Asked while the restart is under way, so it can't succeed yet. After the loop has seen the
  // flag go down, the same question has to.
  EXPECT_FALSE(program.ask()["success"].is_true());
  while (program.program()->lifecycle->restarting) sleep_secs(1);
  EXPECT_TRUE(program.ask()["success"].is_true());
}

TEST(addin_gates, AnswerInTheTimeThatTheVerbsEntryNames) {
  const Simulator desktop(Simulator::Fusion::running, 6);
  const StartedProgram program(desktop);
  // Busy for 2000 seconds, far longer than the verb may take, so the reply can't come from Fusion
  // being done.
  desktop.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 2000}}));
  const double began_at = now_secs();
  EXPECT_TRUE(program.run("fusion_account")["success"].is_false());
  // Takes the limit from the catalog, so the test follows when the entry is changed. The gates and
  // the command have to share that time between them.
  const Json& entry = *program.program()->catalog->find("fusion_account");
  EXPECT_LE(now_secs() - began_at, entry["timeoutSeconds"].as_double()) << "its command alone may take 180 s";
}

TEST(addin_gates, TellInTimeThatFusionIsStartingForTheVerb) {
  const Simulator desktop(Simulator::Fusion::closed, 10);
  // A launch of 100 seconds is meant to outlast what the two verbs have, so they have to answer
  // that Fusion is starting before it is up.
  desktop.control("settings", Json::object({{"launch_seconds", 100}}));
  const StartedProgram program(desktop);
  // Measures each verb against its own entry in the catalog. It is used from two threads, and
  // keeps its time in a local variable.
  const auto answer = [&](const char* verb) {
    const double began_at = now_secs();
    EXPECT_EQ(program.run(verb)["errorCode"], Json("fusion_starting")) << verb;
    EXPECT_LE(now_secs() - began_at, (*program.program()->catalog->find(verb))["timeoutSeconds"].as_double()) << verb;
  };
  // One of them starts Fusion, and the other waits for it.
  const std::future<void> other = std::async(std::launch::async, answer, "fusion_read_board");
  answer("fusion_account");
}

TEST(addin_gates, BeginNothingForAVerbWhoseTimeIsUpButPutThingsBack) {
  const Simulator fusion;
  const StartedProgram program(fusion);
  HandlerContext context = program.context();
  // Nothing reads `due` again: it works through the context, and has to live as long as the calls
  // below. Three seconds are too few to begin a command.
  const AnswerDue due(context, 3);
  EXPECT_EQ(context.addin("execute_text_command")["errorCode"], Json("out_of_time"));
  context.addin("show_2d_board");  // as for a verb that has looked at the 3D board
  // What the add-in was asked is the proof. The script command never reached it, while the one
  // that restores the view was sent although the time is up.
  EXPECT_TRUE(fusion.asked("addin", "execute_text_command").empty());
  EXPECT_FALSE(fusion.asked("addin", "show_2d_board").empty());
}

TEST(addin_gates, TellWhatHoldsFusionUpWhenTheTimeOfAVerbIsUp) {
  const Simulator fusion(Simulator::Fusion::running, 30);
  const StartedProgram program(fusion);
  // Python sleeps by the real clock and the tests count in simulated seconds, so the 150 seconds
  // are converted first.
  const std::string script = fill("import time; time.sleep({})", {std::to_string(real_seconds(150))});
  const std::future<Json> others = std::async(std::launch::async, [&] {
    return program.run("run_modeling_script", Json::object({{"script", script}}));
  });
  HandlerContext context = program.context();
  // Waits until the add-in reports itself busy. Without this, `board_info` could arrive before the
  // script and simply succeed. An add-in that gives no status counts as not busy yet.
  ASSERT_TRUE(eventually([&] { return addin_status_get(context, 30).value_or(Json())["busy"].is_true(); }));
  const Json reply = program.run("board_info");
  EXPECT_EQ(reply["errorCode"], Json("main_thread_busy")) << reply;
  // The reply names the command that is in the way, not the one that was asked for.
  EXPECT_EQ(reply["busyCommand"], Json("run_modeling_script")) << reply;
}

TEST(addin_gates, LeaveAHungFusionWithWorkInItToTheUser) {
  const Simulator desktop(Simulator::Fusion::running, 100);
  const StartedProgram program(desktop);
  // Sets up two documents that a restart could cost: one changed in Fusion and one opened from a
  // file. The listing that follows lets the program know of both before Fusion stops answering.
  open_changed_document(desktop, "preamp");
  const std::string file = path_text(desktop.home() / "parts.brd");
  ASSERT_EQ(write_file(file, R"(<eagle version="9.6.2"><drawing><layers/><board/></drawing></eagle>)"), "");
  EXPECT_TRUE(program.run("fusion_open_board", Json::object({{"filePath", file}}))["success"].is_true());
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  const std::vector<std::uint32_t> users = program.program()->host->fusion_pids();
  // The first question after this notes that Fusion is silent. Only when it still is 180 seconds
  // later does it count as hung.
  desktop.control("hang_fusion");
  (void)program.ask();
  sleep_secs(180);
  Json answer;
  // Keeps the last reply in `answer` while the helper looks at its code, so the details can be
  // checked afterwards.
  EXPECT_EQ(code_after_waiting([&] { return answer = program.ask(); }), "fusion_host_hung");
  EXPECT_TRUE(answer["restartAttempted"].is_false()) << answer;
  // The user has to decide, and gets the names to decide with. The unchanged process ids below
  // show that nothing was ended in the meantime.
  EXPECT_EQ(answer["unsavedDocumentNames"], Json::array({"preamp", "parts"})) << answer;
  EXPECT_TRUE(contains(json_text(desktop.control("state")["notices"]), "End and restart Fusion"));
  EXPECT_EQ(program.program()->host->fusion_pids(), users);

  // What Fusion keeps for its next start isn't lost.
  const std::filesystem::path kept =
      program.program()->host->local_dir() / "Autodesk" / "Autodesk Fusion 360" / "A" / "CrashRecovery";
  // Now there is a recovery file for each of the two names. Nothing else has changed since the
  // last question, so these files alone make the difference between leaving Fusion and restarting
  // it.
  for (const char* name : {"preamp.f3d", "parts.f3d"}) ASSERT_EQ(write_file(kept / name, "his"), "");
  EXPECT_EQ(code_after_waiting([&] { return answer = program.ask(); }), "fusion_host_hung");
  EXPECT_TRUE(answer["restartAttempted"].is_true()) << answer;
}

TEST(unsaved_documents, HaveWhatAVerbHasChangedSinceTheyWereListed) {
  const Simulator fusion;
  const StartedProgram program(fusion);
  const std::string file = path_text(fusion.home() / "amp.brd");
  ASSERT_EQ(write_file(file, routed_board()), "");
  // The id of the opened board serves as the arguments for saving it, and further down as the
  // document that the move expects.
  const Json amp = Json::object(
      {{"documentId", program.run("open_board", Json::object({{"filePath", file}}))["data"]["documentId"]}});
  EXPECT_TRUE(program.run("save_to_cloud", amp)["success"].is_true());
  // Lists the documents. What is at stake is judged from this listing, and it isn't repeated
  // below.
  EXPECT_TRUE(program.run("document_info")["success"].is_true());
  HandlerContext context = program.context();
  EXPECT_TRUE(nothing_is_at_stake(context));
  // Moves one part, which changes the saved board. If the old listing were believed as it stands,
  // a restart would throw this change away.
  Json move = *parse_json(R"({"parts": [{"ref": "U1", "x": 21}]})");
  EXPECT_TRUE(program.run("move_parts", move.merge(Json::object({{"expectDocument", amp["documentId"]}})))["success"]
                  .is_true());
  EXPECT_FALSE(nothing_is_at_stake(context));
  EXPECT_EQ(unsaved_documents(context), std::vector<std::string>{"amp"});
  // Saving is noticed in the same way as changing, again without a new listing.
  EXPECT_TRUE(program.run("save_document", amp)["success"].is_true());
  EXPECT_TRUE(nothing_is_at_stake(context));
}

TEST(addin_gates, AnswerAnErrorBoxBehindWhichEverybodyWaits) {
  const Simulator desktop(Simulator::Fusion::running, 20);
  const StartedProgram program(desktop);
  // Whatever Fusion says of a file that it doesn't like, in the middle of a command.
  const Json script =
      Json::object({{"script", "app.userInterface.messageBox('x.brd has errors and cannot be opened.')"}});
  // The message box blocks the script, so the command has to run in a thread of its own. Its
  // future waits at the end of the test until the box is gone and the script has ended.
  const std::future<Json> command =
      std::async(std::launch::async, [&] { return program.run("fusion_run_modeling_script", script); });
  // Makes sure that the box is there. Otherwise the question below could succeed before there was
  // anything in its way.
  ASSERT_TRUE(eventually([&] { return !desktop.control("state")["windows"].empty(); }));
  sleep_secs(15);
  // Can only succeed once the gates have closed the box, as it holds up the thread that runs the
  // commands.
  EXPECT_TRUE(eventually([&] { return program.ask()["success"].is_true(); }));
}

TEST(addin_gates, RestartAHungFusionButNoBusyOne) {
  const Simulator desktop(Simulator::Fusion::running, 100);
  const StartedProgram program(desktop);
  // Here Fusion still handles its windows and is merely at work, so the reply speaks of a blocked
  // thread and no restart follows. It is resumed before the second half of the test.
  desktop.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 200}}));
  EXPECT_EQ(program.ask()["error"], Json("addin_main_thread_blocked"));
  desktop.control("resume_fusion");

  const std::string file = path_text(desktop.home() / "amp.brd");
  ASSERT_EQ(write_file(file, routed_board()), "");
  const Json amp = program.run("open_board", Json::object({{"filePath", file}}))["data"]["documentId"];
  // Saving and then listing the documents tells the program that a restart would cost nothing.
  // With unsaved work a hung Fusion is left to the user.
  EXPECT_TRUE(program.run("save_to_cloud", Json::object({{"documentId", amp}}))["success"].is_true());
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());  // nothing in it would be lost
  desktop.control("hang_fusion");
  const Json suspect = program.ask();
  // One silent look is a suspicion, for which the caller is told to wait. The reply already says
  // that Fusion's windows don't respond, which sets it apart from a busy one.
  EXPECT_EQ(suspect["errorCode"], Json("fusion_addin_busy")) << suspect;
  EXPECT_TRUE(suspect["hostResponding"].is_false());
  sleep_secs(180);
  EXPECT_EQ(code_after_waiting([&] { return program.ask(); }), "fusion_host_hung");
  while (program.error_code() == "fusion_starting") sleep_secs(10);
  // The empty code means that the verb has succeeded, in the Fusion that was started in place of
  // the hung one.
  EXPECT_EQ(code_after_waiting([&] { return program.ask(); }), "");
  EXPECT_TRUE(contains(json_text(desktop.control("state")["notices"]), "were open, and are saved: amp"));
  expect_others_untouched(desktop);
}

TEST(addin_gates, SayThatAHungFusionCouldNotBeRestarted) {
  const Simulator desktop(Simulator::Fusion::running, 100);
  const StartedProgram program(desktop);
  // Lets the program know that no work is open, so that it does try the restart whose failure is
  // tested.
  EXPECT_TRUE(program.run("fusion_document_info")["success"].is_true());
  // The launcher stays, and finds nothing to start.
  for (const auto& build :
       std::filesystem::directory_iterator(program.context().launcher()->parent_path().parent_path()))
    std::filesystem::remove(build.path() / "Fusion360.exe");
  desktop.control("hang_fusion");
  (void)program.ask();
  sleep_secs(180);
  Json answer;
  EXPECT_EQ(code_after_waiting([&] { return answer = program.ask(); }), "fusion_host_hung");
  // The code is the same as for a hang that was left alone, so the hint has to tell that Fusion is
  // gone now.
  EXPECT_TRUE(contains(answer["_hint"].as_text(), "It has ended, and did not start again")) << answer;
}

TEST(addin_gates, ClearDialogsWithoutDecidingAnything) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const StartedProgram program(fusion);
  // Each of these kinds may stand in the way of a command without the user being at work in it.
  // They are closed with the answer that decides nothing, which for a file dialog is Cancel.
  for (const std::string category :
       {"create_confirm", "file_dialog", "fusion_gpu_device_lost", "fusion_unexpected_condition", "lbr_open_error",
        "linked_design_picker", "operation_error", "recovery", "recovery_popup", "recovery_question",
        "save_blocked_by_upload", "save_changes", "settings_dialog_cancel", "signin_required", "unknown", "update_nag",
        "upload_in_progress", "what_to_design"}) {
    SCOPED_TRACE(category);
    // Clears the record of answers, since the comparison below is with the whole record and not
    // just its last line.
    fusion.control("forget");
    fusion.shows_dialog(category);
    const double began_at = now_secs();
    const Json reply = program.ask();
    EXPECT_TRUE(reply["success"].is_true()) << reply;
    // Time counts as well as success: a gate that let the command wait behind the dialog would
    // also get through in the end, but too late.
    EXPECT_LT(now_secs() - began_at, 60) << "the command would wait that long";
    EXPECT_EQ(fusion.dialog_answers(), category + (category == "file_dialog" ? ": Cancel\n" : ": closed\n"));
  }

  // Nobody can read what this one says.
  fusion.shows_dialog("generic_modal_read_screenshot");
  const Json reply = program.ask();
  EXPECT_EQ(reply["errorCode"], Json("blocked_by_dialog"));
  EXPECT_TRUE(contains(reply["error"].as_text(), "'Fusion 360' (generic_modal")) << reply;
  expect_others_untouched(fusion);
}

TEST(addin_gates, LetVerbsOfManyStepsAnswerEarlyBehindAUsersDialog) {
  const Simulator fusion(Simulator::Fusion::running, 15);  // a slow machine takes two seconds for a verb
  const StartedProgram program(fusion);
  const std::string folder = path_text(fusion.home());
  const Json library = folder + "/parts.lbr";
  // Has to be done before the dialog comes up, because the first two cases need a library that
  // exists.
  program.run("create_symbol", Json::object({{"libraryPath", library}, {"name", "R"}, {"pins", "1,A,left,0"}}));
  const std::int64_t users = fusion.shows_dialog("file_dialog");
  // Focus on the dialog and a user at work make it his. The same file dialog would be cancelled if
  // nobody were using it.
  fusion.control("user", Json::object({{"focus", users}, {"works_on", true}}));
  constexpr const char* kBlocked = "blocked_by_dialog";
  // The cases share one error code unless they say otherwise. `project_create` has its own for the
  // step that failed, but its error text must still name the dialog as the reason.
  struct {
    const char* verb;
    Json args;
    const char* code = kBlocked;
  } const cases[] = {
      {"open_lbr", Json::object({{"filePath", library}})},
      {"show_library", Json::object({{"libraryPath", library}})},
      {"board_stackup", Json::object()},
      {"project_create", Json::object({{"name", "Hub"}, {"parentDir", folder}}), "open_failed"},
      {"prefs_open", Json::object()},
      {"library_manager", Json::object()},
  };
  for (const auto& [verb, args, code] : cases) {
    const double began_at = now_secs();
    const Json reply = program.run(verb, args);
    EXPECT_EQ(reply["errorCode"], Json(code)) << verb << reply;
    EXPECT_TRUE(contains(reply["error"].as_text(), "the user has a dialog open")) << verb << reply;
    // These verbs consist of several steps, and if each of them waited for the dialog in turn, the
    // times would add up. The limit makes sure that the first blocked step ends the verb.
    EXPECT_LT(now_secs() - began_at, 60) << verb;
  }
}

TEST(addin_command_gate, ClearsADialogThatCameUpWhileACommandWaited) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const StartedProgram program(fusion);
  // Takes away the gate that looks for dialogs before a command, which would close this one too
  // early. What remains is the check after a command has failed.
  program.program()->gates.before = nullptr;
  // The add-in keeps answering that its main thread is blocked, as it would behind a dialog that
  // opened after the first look.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "board_info", "kind": "error", "times": 99,
                                          "answer": {"success": false, "errorCode": "main_thread_blocked"}})"));
  fusion.shows_dialog("file_dialog");
  // The dialog is gone, but the command has not been run again: the reply tells the caller to do
  // that.
  EXPECT_EQ(program.run("fusion_board_info")["errorCode"], Json("dialog_expired_retry"));
  EXPECT_EQ(fusion.dialog_answers(), "file_dialog: Cancel\n");

  fusion.control("forget");
  // The same dialog and the same failing command, except that the user is working in it. It stays
  // open, and the empty record of answers proves it.
  const std::int64_t users = fusion.shows_dialog("file_dialog");
  fusion.control("user", Json::object({{"focus", users}, {"works_on", true}}));
  const Json waiting = program.run("fusion_board_info");
  EXPECT_EQ(waiting["errorCode"], Json("blocked_by_dialog")) << waiting;
  EXPECT_EQ(waiting["whose"], Json("user"));
  EXPECT_EQ(fusion.dialog_answers(), "");
}

TEST(addin_gates, NameADialogThatKeepsTheAddinSilentAndRestartNothing) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const StartedProgram program(fusion);
  // No command is named, so the add-in refuses whatever it is asked and looks as if it weren't
  // there. That could be taken for a reason to restart Fusion, but the open dialog explains the
  // silence.
  fusion.control("fault", *parse_json(R"({"where": "addin", "kind": "refuse"})"));
  fusion.shows_dialog("generic_modal_read_screenshot");
  const Json reply = program.ask();
  EXPECT_EQ(reply["errorCode"], Json("blocked_by_dialog")) << reply;
  EXPECT_EQ(reply["dialogs"][0]["title"], Json("Fusion 360"));
  EXPECT_TRUE(reply["screenshots"]["mainWindow"].is_text());
  // The ledger's last entry lists the dialog as still open after the attempt to clear it.
  EXPECT_EQ(ledger_since(program.settings_dir(), 0).back()["after"], Json::array({"Fusion 360"}));
  EXPECT_FALSE(program.program()->lifecycle->restarting);
}

TEST(addin_command_gate, NamesTheDialogThatACommandRaised) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const StartedProgram program(fusion);
  // The command's own question, raised while it runs. Nobody but the caller or the user can know
  // the answer, so it must not be closed.
  const char* script = "app.userInterface.messageBox('Delete all sketches?')";
  const Json reply = program.run("fusion_run_modeling_script", Json::object({{"script", script}}));
  // The command is still waiting for its box, so the reply can't say that it has failed. It names
  // the one dialog, and the hint must not deny that there is one.
  EXPECT_EQ(reply["errorCode"], Json("command_still_running")) << reply;
  EXPECT_EQ(reply["blockingDialogs"].size(), 1u);
  EXPECT_FALSE(contains(reply["_hint"].as_text(), "not stuck on a dialog")) << reply["_hint"];
  EXPECT_EQ(fusion.dialog_answers(), "");
}

TEST(addin_command_gate, TellsACommandThatOutlastedItsTimeFromOneThatWasNeverRun) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const StartedProgram program(fusion);
  const auto script = [&](const char* text) {
    return program.run("fusion_run_modeling_script", Json::object({{"script", text}}));
  };
  fusion.is_slow_on("run_modeling_script", 250);  // done at once, but the answer comes too late
  const Json ended = script("result = 1");
  // The script has run, but its answer comes after 250 seconds. A caller that took this for a
  // failure would run it a second time, so `commandRan` has to be true.
  EXPECT_EQ(ended["errorCode"], Json("command_outlasted_its_time")) << ended;
  EXPECT_EQ(ended["commandRan"], Json(true));
  fusion.is_slow_on("board_info", 250);
  // Equally late, but a command that merely reads can be repeated without harm, so the plain
  // timeout is enough.
  const Json read = program.run("fusion_board_info");
  EXPECT_EQ(read["error"], Json("addin_command_timeout")) << "it can be posted again: " << read;
  const Json board = program.run("fusion_read_board", Json::object({{"expectDocument", "Untitled"}}));
  EXPECT_EQ(board["error"], Json("addin_command_timeout")) << "so can this, which sends a script: " << board;
  // The caller asked for a board and knows nothing of a script, so its name must not turn up in
  // the reply.
  EXPECT_FALSE(contains(json_text(board), "run_modeling_script")) << board;
  fusion.control("clear_faults");
  // Here the answer doesn't come late but not at all. The add-in had the command by then, so it
  // counts as run.
  fusion.drops_the_connection_on("run_modeling_script");
  EXPECT_EQ(script("result = 1")["commandRan"], Json(true)) << "the answer alone got lost";

  fusion.control("clear_faults");
  // Now the main thread is busy before the script arrives. It is given up without having begun,
  // which makes it the one script in this test that may be posted again.
  fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 250}}));
  const Json blocked = script("result = 1");
  EXPECT_EQ(blocked["commandRan"], Json(false)) << blocked;
  EXPECT_TRUE(contains(blocked["_hint"].as_text(), "can be posted again")) << blocked;
}

TEST(addin_command_gate, TellsWhyTheAddinIsSilent) {
  const Simulator desktop(Simulator::Fusion::closed, 60);
  const StartedProgram program(desktop);
  // Calls the gate directly, as if a `board_info` had just failed, so that no gate before it can
  // change the state first. The context is a new one for each call.
  const auto diagnose = [&] {
    HandlerContext context = program.context();
    return addin_command_gate(context, "board_info");
  };
  desktop.control("start_fusion", Json::object({{"addin", false}, {"start_seconds", 0}}));
  // Fusion runs but the add-in was not loaded at all, which is the first of four reasons for the
  // same silence.
  EXPECT_EQ(diagnose()["errorCode"], Json("fusion_addin_not_responding"));

  // The add-in is loaded this time, but its health check is refused. The reply has to tell this
  // apart from an add-in that is missing.
  desktop.control("fault", *parse_json(R"({"where": "addin", "command": "/health", "kind": "refuse"})"));
  desktop.control("kill_fusion");
  desktop.control("start_fusion", Json::object({{"start_seconds", 0}, {"wait", 6000}}));
  EXPECT_TRUE(diagnose()["addinLoaded"].is_true());
  // Lets the status tell, for a single look, that another command has been going on for 70
  // seconds. The diagnosis has to pass on that command's name.
  desktop.control("fault", *parse_json(R"({"where": "addin", "command": "/status", "kind": "error", "times": 1,
      "answer": {"success": true, "busy": true, "busyCommand": "open_board", "elapsedSeconds": 70}})"));
  EXPECT_EQ(diagnose()["busyCommand"], Json("open_board"));

  // The faults have to go before Fusion hangs, or they would be found as the reason instead.
  desktop.control("clear_faults");
  desktop.control("hang_fusion");
  const std::vector<std::uint32_t> hung = program.program()->host->fusion_pids();
  const Json suspect = diagnose();
  EXPECT_EQ(suspect["errorCode"], Json("fusion_addin_busy")) << suspect;
  EXPECT_TRUE(suspect["hostResponding"].is_false());
  EXPECT_EQ(code_after_waiting(diagnose), "fusion_host_hung");
  // Other process ids show that the hung Fusion was replaced. Nothing was opened in it, so no work
  // stood in the way.
  EXPECT_NE(program.program()->host->fusion_pids(), hung);
}
