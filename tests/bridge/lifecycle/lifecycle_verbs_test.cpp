// Fusion's life from start to end, against real processes on a simulated desktop.

#include <gtest/gtest.h>

#include <algorithm>
#include <future>

#include "core/base/text.h"
#include "core/busy.h"
#include "core/desktop/rescued_work.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/state.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/own_variables.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// Slower than usual: these tests expect answers within a time.
constexpr double kPunctual = 8;

/// What an agent answers that sees no window at all.
const Json kNoWindows = Json::object({{"success", true}, {"windows", Json::array()}});

// Asks for processes, not for windows or the add-in, so a frozen Fusion counts as running too.
bool runs(const TemporaryProgram& program) { return !program.program()->host->fusion_pids().empty(); }

/// The folder of the only installed Fusion360.exe.
std::filesystem::path build_of_fusion(const TemporaryProgram& program) {
  // The launcher lies in one of several sibling folders, and the build in another. The search
  // therefore goes one level up from the launcher's folder and takes the first sibling that holds
  // Fusion360.exe.
  const auto launcher_folder = program.context().launcher().value().parent_path();
  for (const auto& folder : std::filesystem::directory_iterator(launcher_folder.parent_path()))
    if (std::filesystem::exists(folder.path() / "Fusion360.exe")) return folder.path();
  // An empty path when no sibling has the program, as after a test has removed it.
  return {};
}

/// Nothing of another program was clicked, moved or closed.
void expect_others_untouched(const Simulator& desktop) {
  EXPECT_TRUE(desktop.control("state")["touched"].empty()) << desktop.control("state")["touched"];
}

}  // namespace

TEST(fusion_start, BringsAClosedFusionUpAndKeepsARunningOne) {
  const Simulator desktop(Simulator::Fusion::closed, kPunctual);
  const TemporaryProgram program(desktop);
  // The title begins like Fusion's own, but the window belongs to a browser. It must neither count
  // as a running Fusion nor be closed by the stop at the end.
  desktop.control("open_window", Json::object({{"title", "Autodesk Fusion - help"}, {"image", "browser.exe"}}));
  EXPECT_EQ(program.run("fusion_readiness")["running"], Json(false));

  const Json cold = program.run("fusion_start");
  EXPECT_EQ(cold["startKind"], Json("cold"));
  EXPECT_TRUE(cold["addinConnected"].is_true()) << cold;
  // A start that has succeeded clears its mark; left in place, it would make a later readiness
  // take the launch for unfinished or overdue.
  EXPECT_TRUE(prefs_get(program.settings_dir(), "launchStartedAt")->is_null());
  EXPECT_EQ(program.run("fusion_start")["startKind"], Json("warm"));
  const Json ready = program.run("fusion_readiness");
  EXPECT_TRUE(ready["ready"].is_true()) << ready;
  // The second start was warm, so it adds nothing to the cold ones.
  EXPECT_EQ(ready["timings"]["cold"]["count"], Json(1));

  const Json stopped = program.run("fusion_close");
  EXPECT_TRUE(stopped["success"].is_true()) << stopped;
  EXPECT_EQ(stopped["aliasOf"], Json("fusion_stop"));
  EXPECT_FALSE(runs(program));
  expect_others_untouched(desktop);
}

TEST(fusion_start, FailsWhenFusionEndsOnItsWayUp) {
  const Simulator desktop(Simulator::Fusion::closed, kPunctual);
  const TemporaryProgram program(desktop);
  // The verb waits for Fusion to come up, so it needs a thread of its own while the test ends
  // Fusion under it.
  std::future<Json> started = std::async(std::launch::async, [&] { return program.run("fusion_start"); });
  // The crash has to hit a process that exists; sent earlier, it would find nothing to end.
  ASSERT_TRUE(eventually([&] { return runs(program); }));
  desktop.control("crash_fusion");
  const Json reply = started.get();
  EXPECT_EQ(reply["errorCode"], Json("fusion_launch_failed")) << reply;
  // A failed start must not leave its progress behind, or readiness would go on telling of a
  // launch that is over.
  EXPECT_FALSE(program.run("fusion_readiness").contains("progress"));
}

TEST(fusion_start, KeepsAFusionThatIsOnlySilent) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  program.run("fusion_get_app_state");  // the add-in is known to be loaded
  fusion.control("hang_fusion");
  // As the add-in has answered before, its silence now means that it is busy, not that it is
  // missing. Start therefore reports this and leaves the process alone.
  const Json reply = program.run("fusion_start");
  EXPECT_EQ(reply["errorCode"], Json("fusion_addin_busy")) << reply;
  EXPECT_TRUE(reply["addinLoaded"].is_true());
  EXPECT_TRUE(runs(program));
  // The ledger holds the verb without its prefix: "start", not "fusion_start".
  EXPECT_EQ(ledger_since(program.settings_dir(), 0).back()["forCommand"], Json("start"));
}

TEST(fusion_start, KeepsAFusionWhoseWindowsTheAgentDoesNotSee) {
  const Simulator desktop(Simulator::Fusion::closed, 60);
  const TemporaryProgram program(desktop);
  desktop.starts_fusion_without_addin();
  open_changed_document(desktop, "preamp");
  sleep_secs(200);  // it isn't starting any more
  // The agent reports success with an empty list, which looks like a Fusion without windows. The
  // process is still there, so start has to give up with an error; ending Fusion on this evidence
  // would cost the changed document.
  for (const char* verb : {"desktop_enum_windows", "desktop_list_windows"}) {
    desktop.control("fault", Json::object({{"where", "agent"}, {"command", verb}, {"answer", kNoWindows}}));
    const Json reply = program.run("fusion_start");
    EXPECT_TRUE(reply["error"].as_text().starts_with("No Fusion windows found")) << verb << reply;
    EXPECT_EQ(open_documents(desktop).back(), "preamp");
  }
}

TEST(fusion_start, SaysWhatIsWrongWithTheInstallation) {
  const Simulator desktop(Simulator::Fusion::closed, 100);
  const TemporaryProgram program(desktop);
  // Looked up while the installation is whole, since the search goes by the file that is removed
  // below.
  const auto build = build_of_fusion(program);
  // A whole installation gives the cleaning nothing to remove. This makes sure that the folders
  // counted further down became removable by the loss of the program file.
  EXPECT_EQ(program.context().host().clean_partial_webdeploy_dirs().size(), 0u);
  EXPECT_TRUE(program.run("fusion_readiness")["installed"].is_true());

  std::filesystem::remove(build / "Fusion360.exe");
  EXPECT_TRUE(program.run("fusion_readiness")["installing"].is_true());
  // With the program file gone but its folder left, the installation is incomplete. Start says so
  // and clears the remains away in the same call.
  const Json incomplete = program.run("fusion_start");
  EXPECT_EQ(incomplete["errorCode"], Json("fusion_incomplete_install")) << incomplete;
  EXPECT_EQ(incomplete["cleanedWebdeployDirs"].size(), 2u);
  // The first call has removed the remains, so the same verb now finds no installation at all, not
  // an incomplete one.
  EXPECT_EQ(program.run("fusion_start")["errorCode"], Json("fusion_not_installed"));
}

TEST(fusion_readiness, FindsAnInstallationForAllUsers) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  OwnVariables variables;
  variables.set("ProgramFiles", (desktop.home() / "Programs").string());
  // A rename creates no parent folders, so the new place has to exist first.
  std::filesystem::create_directories(desktop.home() / "Programs/Autodesk");
  // Two levels above the build is the root of the installation. The whole tree is moved, launcher
  // included, so nothing is left in the user's own folder to be found.
  std::filesystem::rename(build_of_fusion(program).parent_path().parent_path(),
                          desktop.home() / "Programs/Autodesk/webdeploy");
  EXPECT_TRUE(program.run("fusion_readiness")["installed"].is_true());
}

TEST(fusion_readiness, TakesOnlyANewSecondBuildForAnUpdate) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  const auto build = build_of_fusion(program), update = build.parent_path() / std::string(40, 'b');
  // Each use asks again, so the text printed on a failure comes from a later call than the one
  // that was judged.
  const auto hint = [&] { return program.run("fusion_readiness")["_hint"].as_text(); };
  EXPECT_TRUE(contains(hint(), "call fusion_start")) << hint();
  // The second folder is new and has its own Fusion360.exe, which together look like an update
  // being put in place.
  std::filesystem::create_directory(update);
  std::filesystem::copy_file(build / "Fusion360.exe", update / "Fusion360.exe");
  EXPECT_TRUE(contains(hint(), "AUTO-UPDATE")) << hint();

  // Both builds are now an hour old. Two old builds side by side are no update in progress, and
  // the hint must go back to starting Fusion, or the caller would be kept waiting for nothing.
  for (const auto& folder : {build, update})
    std::filesystem::last_write_time(folder, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_TRUE(contains(hint(), "call fusion_start")) << hint();
}

TEST(fusion_stop, KeepsUnsavedWork) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  // This one is opened through the program, so it is known as the program's own and is no reason
  // to refuse.
  open_scratch_document(fusion, program, "scratch");
  const Json stopped = program.run("fusion_stop");
  EXPECT_EQ(stopped["errorCode"], Json("unsaved_work")) << stopped;
  EXPECT_NE(stopped["unsavedWork"][0]["prompt"].as_text().find("preamp"), std::string::npos);
  // The refusal comes before anything is closed: even the scratch document, which could go without
  // loss, is still open.
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "preamp", "scratch"}));

  // Without the clean close, Fusion asks about scratch too.
  const Json id = program.run("close_document", Json::object({{"name", "preamp"}}))["documentId"];
  program.run("close_document", Json::object({{"documentId", id}, {"save", false}}));
  open_scratch_document(fusion, program, "scratch");
  EXPECT_TRUE(program.run("fusion_stop", Json::object({{"skipCleanClose", true}}))["success"].is_true());
  // The list of the program's own documents has to end with Fusion, or a document of the next
  // session could be mistaken for one of them.
  EXPECT_EQ(prefs_get(program.settings_dir(), "bridgeDocs"), Json::array());
  EXPECT_FALSE(runs(program));
}

TEST(fusion_stop, TakesACheckOfASavedBoardForNoWork) {
  const Simulator desktop(Simulator::Fusion::running, kPunctual);
  const TemporaryProgram program(desktop);
  const std::string folder = path_text(desktop.home() / "designs");
  program.run("project_create", Json::object({{"name", "Buck"}, {"parentDir", folder}}));
  const Json buck = Json::object({{"expectDocument", "Buck"}});
  // Saved before the check, so that whatever counts as changed afterwards comes from the check
  // alone.
  ASSERT_TRUE(program.run("save_to_cloud", buck)["success"].is_true());
  const Json checked = program.run("run_drc", buck);
  EXPECT_TRUE(checked["success"].is_true()) << checked;  // Fusion marks the board as changed
  // The board is marked as changed, but by run_drc and not by a person. Taking the mark at its
  // word would refuse a stop that loses nothing.
  const Json stopped = program.run("fusion_stop");
  EXPECT_TRUE(stopped["success"].is_true()) << stopped;
}

TEST(fusion_stop, ClosesAllOrNothing) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  for (const char* name : {"saved", "drawn"}) open_changed_document(fusion, name);
  // One of the two documents is now saved and could be closed without loss; the other still has
  // changes.
  ASSERT_TRUE(program.run("save_to_cloud", Json::object({{"documentName", "saved"}}))["success"].is_true());
  // Taken after the save, so that the comparison below shows what the stop did and nothing else.
  const std::vector<std::string> open = open_documents(fusion);
  const Json refused = program.run("fusion_stop");
  EXPECT_EQ(refused["errorCode"], Json("unsaved_work")) << refused;
  // The saved document has to be there too: closing it before finding the other one would leave
  // the user with half a session.
  EXPECT_EQ(open_documents(fusion), open);
}

TEST(fusion_stop, IsCarriedOutWhoeverSitsThereAsIsARestart) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // The restart has to come first in the list below: it leaves a Fusion running for the second
  // round, whereas a stop would leave no main window to put the user in.
  const Json wait = Json::object({{"wait", true}});
  // He has asked for it, and loses nothing.
  for (const auto& [verb, args] : {std::pair("fusion_restart_for_addin", wait), std::pair("fusion_stop", Json())}) {
    // The main window is looked up in each round, as the restart has replaced the Fusion to which
    // the earlier one belonged.
    fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
    fusion.shows_dialog("update_nag");
    const Json reply = program.run(verb, args);
    EXPECT_TRUE(reply["success"].is_true()) << verb << reply;
  }
}

TEST(fusion_stop, TakesSilenceOfTheDesktopForNoAnswer) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // The agent may deliver the call and report the failure inside.
  fusion.control("fault", *parse_json(R"({"where":"agent","command":"desktop_enum_windows","kind":"error","times":1,
      "answer":{"success":true,"output":"{\"success\":false,\"error\":\"the desktop is locked\"}"}})"));
  // The outer answer says success, and only the text inside its output tells of the failure. Taken
  // at face value, it would mean that Fusion has no windows and is closed already.
  const Json unseen = program.run("fusion_stop");
  EXPECT_EQ(unseen["errorCode"], Json("kelo_loopback_unavailable")) << unseen;
  // The other way to get no answer: the connection itself breaks. Both have to end in the same
  // error, with Fusion still running.
  fusion.drops_the_connection_on("desktop_enum_windows", "agent");
  EXPECT_EQ(program.run("fusion_stop")["errorCode"], Json("kelo_loopback_unavailable"));
  EXPECT_TRUE(runs(program));
}

TEST(fusion_stop, TakesABlindAgentForNoSignThatFusionClosed) {
  const Simulator fusion(Simulator::Fusion::running, kPunctual);
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  fusion.is_slow_on("document_info", 15);  // which is asked between the first look at the windows and the close
  // The stop runs beside the test, because the agent has to go blind in the middle of it.
  std::future<Json> stopped = std::async(std::launch::async, [&] {
    return program.run("fusion_stop", *parse_json(R"({"skipCleanClose": true, "closeTimeoutSec": 5})"));
  });
  // Once document_info has been asked, the stop has already seen the windows. Blinding the agent
  // earlier would test the first look instead of the wait for the close.
  ASSERT_TRUE(eventually([&] { return !fusion.asked("addin", "document_info").empty(); }));
  for (const char* verb : {"desktop_enum_windows", "desktop_list_windows"})
    fusion.control("fault", Json::object({{"where", "agent"}, {"command", verb}, {"answer", kNoWindows}}));
  const Json reply = stopped.get();
  // From here on no window is visible, which is also how a finished close looks. The stop must not
  // report success on that alone.
  EXPECT_TRUE(reply["success"].is_false()) << reply;
  EXPECT_EQ(std::ranges::count(open_documents(fusion), "preamp"), 1);
}

TEST(fusion_stop, KeepsWorkInWhatBeganAsScratch) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_scratch_document(fusion, program, "amp");
  // The program opened this document, but someone has worked in it since. Its origin no longer
  // makes it disposable.
  fusion.control("user_edits", Json::object({{"name", "amp"}}));
  // Tried without the clean close and then with it, since the two ways judge documents at
  // different points and neither may drop the edit.
  EXPECT_EQ(program.run("fusion_stop", Json::object({{"skipCleanClose", true}}))["errorCode"], Json("unsaved_work"));
  EXPECT_EQ(program.run("fusion_stop")["errorCode"], Json("unsaved_work"));
  EXPECT_EQ(open_documents(fusion).back(), "amp");
}

TEST(fusion_stop, CancelsAPromptThatNamesNoDocument) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  open_scratch_document(fusion, program, "scratch");  // in front, but the prompt may be about the other one
  // The text gives no name. With a changed document and a scratch one open, the prompt cannot be
  // matched to either, and the one in front is only a guess.
  fusion.shows_dialog("save_changes", Json::object({{"texts", Json::array({"Save changes before closing?"})}}));
  const Json stopped = program.run("fusion_stop", *parse_json(R"({"skipCleanClose":true,"closeTimeoutSec":5})"));
  EXPECT_EQ(stopped["errorCode"], Json("unsaved_work")) << stopped;
  // The prompt was closed without choosing a button. An answer that discards could have hit
  // preamp.
  EXPECT_EQ(fusion.dialog_answers(), "save_changes: closed\n");
}

TEST(fusion_stop, LosesNothingThatIsStillUploading) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // As when it is asked to close: it asks in turn, and stays.
  const Json main = program.run("window_info")["hwnd"];
  // A stubborn window stays open when it is asked to close, so Fusion does not vanish before the
  // dialog has been dealt with.
  fusion.control("change_window", Json::object({{"hwnd", main}, {"stubborn", true}}));
  fusion.shows_dialog("upload_in_progress");
  const Json stopped = program.run("fusion_stop", Json::object({{"skipCleanClose", true}}));
  EXPECT_EQ(stopped["errorCode"], Json("upload_in_progress")) << stopped;
  // The dialog is closed rather than confirmed, because going on would break off the upload.
  EXPECT_EQ(fusion.dialog_answers(), "upload_in_progress: closed\n");
  EXPECT_TRUE(runs(program));
}

TEST(fusion_stop, ClosesNoOtherFusionAfterAPromptWasCancelled) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // The simulator says whether the second Fusion has finished starting; its window alone would not
  // prove that.
  const auto started = [&] { return fusion.control("fusion_started")["started"].is_true(); };
  fusion.control("start_fusion", Json::object({{"start_seconds", 0}}));
  HandlerContext context = program.context();
  std::vector<Json> main;
  // The list is kept outside the lambda, so after the wait it holds the two windows of the last
  // look. The first of them is made the stubborn one below.
  ASSERT_TRUE(eventually([&] {
    main = list_fusion_windows(context).windows;
    return main.size() == 2 && started();
  }));
  // Only the one that is asked first has work, of which the other one's add-in knows nothing.
  fusion.control("change_window", Json::object({{"hwnd", main[0]["hwnd"]}, {"stubborn", true}}));
  fusion.shows_dialog("save_changes");
  const Json stopped = program.run("fusion_stop", Json::object({{"skipCleanClose", true}}));
  EXPECT_EQ(stopped["errorCode"], Json("unsaved_work")) << stopped;
  // Both are still there. A cancelled prompt ends the whole stop; going on to the other Fusion
  // would close it after the verb has already failed.
  EXPECT_EQ(program.program()->host->fusion_pids().size(), 2u);
}

TEST(fusion_kill, EndsAFrozenFusionOnly) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  fusion.control("hang_fusion");
  // With the agent's process list failing as well, the kill has to find the frozen process in
  // another way.
  fusion.drops_the_connection_on("process_list", "agent");
  EXPECT_TRUE(program.run("fusion_kill", Json::object({{"skipCleanClose", true}}))["success"].is_true());
  EXPECT_FALSE(runs(program));
  expect_others_untouched(fusion);
}

TEST(fusion_kill, EndsNoFusionWhoseWorkCannotBeCopied) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  const std::filesystem::path rescued = rescued_work_folder(*program.program()->host);
  std::filesystem::create_directories(rescued.parent_path());
  // A plain file stands where the folder for copies should be, so the folder cannot be created and
  // no copy can be made. Its parent has to exist, or this write would fail in place of the
  // copying.
  ASSERT_EQ(write_file(rescued, "no room for a folder"), "");
  OwnVariables variables;
  // Even the policy that lets a restart give up unsaved work does not help here: without a copy,
  // neither verb may end Fusion.
  variables.set("ZURN_FUSION_RESTART_POLICY", "force");
  for (const auto& [verb, args] :
       {std::pair("fusion_kill", "{}"), std::pair("fusion_restart_for_addin", R"({"wait": true})")}) {
    const Json refused = program.run(verb, *parse_json(args));
    EXPECT_TRUE(refused["success"].is_false() && contains(refused["error"].as_text(), "'preamp' has changes"))
        << refused;
    EXPECT_EQ(open_documents(fusion).back(), "preamp") << verb;
  }
}

TEST(fusion_kill, LetsTheCommandOfAnotherVerbEndAndCopiesWork) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  // The future comes from std::async, so its destructor waits for the thread. It is declared after
  // the program and the simulator and goes before them, so the thread never uses either once
  // destroyed.
  const auto other = std::async(std::launch::async, [&] {
    program.run("run_modeling_script", Json::object({{"script", "import time\ntime.sleep(1)"}}));
  });
  // The kill must find the script already running in the add-in; otherwise there would be no
  // command to wait for.
  ASSERT_TRUE(eventually([&] { return !fusion.asked("addin", "run_modeling_script").empty(); }));
  const Json killed = program.run("fusion_kill", Json::object({{"skipCleanClose", true}}));
  EXPECT_TRUE(killed["success"].is_true()) << killed;
  // The one-second script has ended by then, so the add-in can still copy the changed document
  // before the process is killed.
  EXPECT_EQ(killed["rescuedWork"][0]["documents"], Json::array({"preamp"})) << killed;
}

TEST(fusion_kill, CancelsTheDialogInWhichTheUserIsAndCopiesHisWork) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // The restart comes first, since it leaves a Fusion for the second round; the kill leaves none.
  for (const auto& [verb, args] :
       {std::pair("fusion_restart_for_addin", R"({"wait": true, "save": false})"), std::pair("fusion_kill", "{}")}) {
    // Clears what the simulator remembers of the round before, so that the dialog answers compared
    // below are those of this round.
    fusion.control("forget");
    open_changed_document(fusion, "preamp");
    const std::int64_t dialog = fusion.shows_dialog("save_changes");
    // The user is active, with the focus in the dialog itself. The verb still has to get past it,
    // and does so with Cancel, which decides nothing about the document.
    fusion.control("user", Json::object({{"idle", 0}, {"focus", dialog}}));
    const Json ended = program.run(verb, *parse_json(args));
    EXPECT_TRUE(ended["success"].is_true()) << verb << ended;
    EXPECT_EQ(fusion.dialog_answers(), "save_changes: Cancel\n");
    EXPECT_EQ(ended["rescuedWork"][0]["documents"], Json::array({"preamp"})) << ended;
    // The notice has to name the folder with the copy, because the reply goes to the caller and
    // not to the person at the screen.
    const std::string notices = json_text(fusion.control("state")["notices"]);
    EXPECT_TRUE(contains(notices, ended["rescuedWork"][0]["folder"].as_text())) << "the user learns it: " << notices;
  }
  EXPECT_FALSE(runs(program));
  // With no Fusion left, the kill succeeds and has no loss to hint at.
  const Json nothing = program.run("fusion_kill");
  EXPECT_TRUE(nothing["success"].is_true() && !nothing.contains("_hint")) << nothing;
}

TEST(fusion_kill, TellsWhatAFrozenFusionTakesWithIt) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  // Asked while Fusion still answers. The names of the unsaved documents are remembered from here,
  // as a frozen Fusion can no longer be asked for them.
  program.run("get_app_state");
  fusion.control("hang_fusion");
  const Json killed = program.run("fusion_kill", Json::object({{"skipCleanClose", true}}));
  EXPECT_TRUE(killed["success"].is_true()) << killed;
  // The process is ended all the same, so the reply has to say what went with it; the hint makes
  // the caller pass this on.
  EXPECT_EQ(killed["unsavedDocumentNames"], Json::array({"preamp"})) << killed;
  EXPECT_TRUE(contains(killed["_hint"].as_text(), "TELL THE USER")) << killed;
}

TEST(fusion_kill, SparesAnotherMakersProgramOfTheSameName) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // The file has a name that Fusion's processes could be known by, but lies in a different folder.
  // The name alone must therefore not decide what is killed.
  const auto script = write_program(fusion.home() / "Compositor" / "Fusion.exe", "#!/bin/sh\nsleep 600 & wait\n");
  ChildProgram other({{path_text(script)}});
  // The kill proves something only if the other program is already visible to the host.
  ASSERT_TRUE(eventually([&] { return program.program()->host->any_runs({"Fusion.exe"}); }));
  const Json killed = program.run("fusion_kill", Json::object({{"skipCleanClose", true}}));
  EXPECT_TRUE(killed["success"].is_true()) << killed;
  EXPECT_FALSE(runs(program));
  EXPECT_TRUE(other.running());
}

TEST(fusion_kill, EndsOnlyTheProcessesThatWereJudged) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // The decision to end processes is made on this list. What starts later was not judged and may
  // hold new work.
  const FusionProcesses judged = fusion_processes(context);
  fusion.control("kill_fusion");
  fusion.control("start_fusion");  // the user has been quicker
  // Waits for the judged processes only. A wait for any Fusion to be gone would be held up by the
  // new one.
  see_fusion_end(context, judged);
  // None of the judged processes is left, so the count is 0, even though a Fusion is running at
  // this moment.
  EXPECT_EQ(end_processes(context, judged), 0);
  EXPECT_TRUE(runs(program));
}

TEST(stuck_fusion, IsDescribedAlikeByAllAnswersAndNoneOfThemLosesTheWork) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const TemporaryProgram program(fusion);
  program.program()->gates = addin_gates();
  open_changed_document(fusion, "preamp");
  // The names expected from all answers below are learned here, before Fusion stops answering.
  program.run("get_app_state");
  for (const char* how : {"frozen", "busy"}) {
    // Frozen and busy are different ways of not answering, but the work at risk is the same. The
    // time is long, so that the hang does not end between two of the verbs.
    fusion.control("hang_fusion", Json::object({{"how", how}, {"seconds", 2000}}));
    // Readiness comes last: after it the user is asked, and all answers tell of that.
    for (const auto& [verb, args] :
         {std::pair("state", R"({"screenshot": false})"), std::pair("stop", R"({"closeTimeoutSec": 5})"),
          std::pair("start", "{}"), std::pair("board_info", "{}"), std::pair("readiness", "{}")}) {
      SCOPED_TRACE(fill("{}, {}", {how, verb}));
      const Json reply = program.run(verb, *parse_json(args));
      EXPECT_EQ(reply["unsavedDocumentNames"], Json::array({"preamp"})) << reply;
      const std::string& hint = reply["_hint"].as_text();
      EXPECT_TRUE(contains(hint, "ASK THE USER before")) << hint;
      // A caller may act on the hint directly. None of the answers may name a verb that ends
      // Fusion, or make it sound free for use, before the user has decided.
      for (const char* end : {"fusion_kill", "fusion_stop", "Fusion is clear", "READY"})
        EXPECT_FALSE(contains(hint, end)) << hint;
    }
    // The next round has to begin with a Fusion that answers, so that its own hang is what gets
    // described.
    fusion.control("resume_fusion");
  }
  EXPECT_EQ(open_documents(fusion).back(), "preamp");
}

TEST(fusion_restart_for_addin, KeepsWhatTheUserChangedMeanwhile) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  // The add-in reports that it closed nothing and that nothing would prompt, although preamp has
  // changes. This is how it looks when the user changes a document after the check: the restart
  // has to look again before it ends Fusion.
  fusion.control("fault", *parse_json(R"({"where":"addin","command":"close_all_documents","kind":"error",
      "answer":{"success":true,"data":{"closed":[],"wouldPrompt":[]}}})"));
  const Json restarted = program.run("fusion_restart_for_addin", Json::object({{"wait", true}}));
  EXPECT_EQ(restarted["errorCode"], Json("restart_needs_decision")) << restarted;
  EXPECT_EQ(open_documents(fusion).back(), "preamp");
}

TEST(fusion_restart_for_addin, LoadsTheAddin) {
  const Simulator desktop(Simulator::Fusion::closed, kPunctual);
  const TemporaryProgram program(desktop);
  desktop.starts_fusion_without_addin();
  EXPECT_EQ(program.run("fusion_addin_status")["errorCode"], Json("addin_not_answering"));
  {
    // A long operation is registered, but no add-in is there to carry it out. Readiness must not
    // explain the silence as a busy add-in, or the caller would wait instead of loading it. The
    // braces end the operation before the restart.
    const LongOperation waiting("create_library:1");  // until the add-in answers
    const Json reply = program.run("fusion_readiness");
    EXPECT_FALSE(reply.contains("addinBusy")) << reply;
  }
  const Json restarted = program.run("fusion_restart_for_addin", Json::object({{"wait", true}}));
  EXPECT_TRUE(restarted["addinReady"].is_true()) << restarted;
  // The outcome is also kept in the settings, even though this caller waited and got it directly.
  EXPECT_TRUE(prefs_get(program.settings_dir(), "lastRestartResult").value()["success"].is_true());
  EXPECT_TRUE(program.run("fusion_addin_status")["addinReady"].is_true());
}

TEST(fusion_restart_for_addin, KeepsUnsavedWork) {
  const Simulator desktop(Simulator::Fusion::closed, 60);
  const TemporaryProgram program(desktop);
  desktop.starts_fusion_without_addin();
  open_changed_document(desktop, "preamp");

  // Its add-in may still be loading.
  const Json first = program.run("fusion_start"), second = program.run("fusion_start");
  EXPECT_TRUE(first["stillLaunching"].is_true() && second["stillLaunching"].is_true()) << first << second;
  // The second start continues the count of the first. If the first says 30 seconds, the second
  // has to say more than 50; a count begun anew would let callers wait without end.
  EXPECT_GT(second["progress"]["elapsedSec"].as_int(), first["progress"]["elapsedSec"].as_int() + 20);
  // Lets the time pass in which a missing add-in may still be on its way.
  sleep_secs(120);

  // Now both verbs would have to end Fusion.
  const Json restarted = program.run("fusion_restart_for_addin", Json::object({{"save", true}}));
  EXPECT_EQ(restarted["errorCode"], Json("restart_needs_decision")) << restarted;
  EXPECT_EQ(desktop.dialog_answers(), "") << "Fusion has asked nothing";
  EXPECT_EQ(program.run("fusion_start")["errorCode"], Json("unsaved_work"));

  // With the refusal on record, start no longer speaks of unsaved work but of the user's decision,
  // and keeps its hands off Fusion.
  program.run("fusion_restart_for_addin", Json::object({{"decline", true}}));
  const Json held = program.run("fusion_start");
  EXPECT_EQ(held["errorCode"], Json("user_owns_restart")) << held;
  EXPECT_EQ(open_documents(desktop).back(), "preamp");
}

TEST(fusion_restart_for_addin, AsksAboutDocumentsThatWereNeverSaved) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  open_scratch_document(fusion, program, "scratch");
  // A second document of this name, beside the one that was open from the beginning. Only this one
  // has changes, so the name alone does not tell them apart.
  open_changed_document(fusion, "Untitled");
  const Json wait = Json::object({{"wait", true}});
  const Json refused = program.run("fusion_restart_for_addin", wait);
  EXPECT_EQ(refused["errorCode"], Json("unsaved_named_document")) << refused;
  EXPECT_NE(refused["error"].as_text().find("safely: 'Untitled' has"), std::string::npos) << refused;
  // The scratch document could have been closed, but the refusal comes first and leaves all three
  // in place.
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "scratch", "Untitled"}));

  // In the background it comes to the same, one restart at a time.
  fusion.is_slow_on("close_all_documents", 100);
  EXPECT_TRUE(program.run("fusion_restart_for_addin")["started"].is_true());
  EXPECT_EQ(program.run("fusion_restart_for_addin", wait)["errorCode"], Json("restart_under_way"));
  while (program.program()->lifecycle->restarting) sleep_secs(1);
  // Nobody waited for the background restart, so its outcome is read from the settings. It has to
  // carry the same error as the direct one.
  EXPECT_EQ(prefs_get(program.settings_dir(), "lastRestartResult").value()["errorCode"], refused["errorCode"]);
}

TEST(fusion_restart_for_addin, AFailureIsToldUntilTheNextTry) {
  const Simulator fusion(Simulator::Fusion::closed, 60);
  const TemporaryProgram program(fusion);
  const auto tells_failure = [&] { return program.run("fusion_readiness").contains("lastRestartResult"); };
  for (const char* next_try : {"fusion_start", "fusion_restart_for_addin"}) {
    SCOPED_TRACE(next_try);
    const Json failed = Json::object({{"success", false}, {"errorCode", "save_failed"}, {"at", now_secs()}});
    prefs_set(program.settings_dir(), "lastRestartResult", failed);
    EXPECT_TRUE(tells_failure());
    // The restart is asked for without waiting, so success means that it has begun, and the old
    // failure has to be gone by then. The loop at the end lets it finish before the program is
    // destroyed under it.
    EXPECT_TRUE(program.run(next_try)["success"].is_true());
    EXPECT_FALSE(tells_failure());
  }
  while (program.program()->lifecycle->restarting) sleep_secs(1);
}

TEST(fusion_restart_for_addin, WaitsForUploadsBeforeItClosesAnything) {
  const Simulator fusion(Simulator::Fusion::running, kPunctual);
  const TemporaryProgram program(fusion);
  open_changed_document(fusion, "preamp");
  // The document is saved, so the upload is the one thing left that can stand in the way.
  ASSERT_TRUE(program.run("save_to_cloud", Json::object({{"documentName", "preamp"}}))["success"].is_true());
  const std::vector<std::string> open = open_documents(fusion);
  const Json wait = Json::object({{"wait", true}});
  // An upload of 3000 seconds outlasts the restart's patience and leads to a refusal; one of 20
  // seconds, set further down, is waited for and the restart goes through.
  fusion.control("upload", Json::object({{"seconds", 3000}}));
  const Json refused = program.run("fusion_restart_for_addin", wait);
  EXPECT_EQ(refused["errorCode"], Json("upload_in_progress")) << refused;
  // The documents are still open, so the wait comes before the closing. The other order would
  // leave a refused restart with an emptied Fusion.
  EXPECT_EQ(open_documents(fusion), open);
  fusion.control("upload", Json::object({{"seconds", 20}}));
  const Json restarted = program.run("fusion_restart_for_addin", wait);
  EXPECT_TRUE(restarted["success"].is_true()) << restarted;
}

TEST(fusion_restart_for_addin, GivesUpUnsavedWorkOnlyWhereThePolicySaysSo) {
  const Simulator fusion(Simulator::Fusion::running, kPunctual);
  const TemporaryProgram program(fusion);
  // Written with a capital letter, while the variable in another test has "force": the case of the
  // word must not matter.
  ASSERT_EQ(prefs_set(program.settings_dir(), "restartPolicy", "Force"), "");
  open_changed_document(fusion, "preamp");
  const Json restarted = program.run("fusion_restart_for_addin", Json::object({{"wait", true}}));
  EXPECT_TRUE(restarted["success"].is_true()) << restarted;
  // Giving work up is allowed here, but not silently: the document is named in the reply, and in
  // the ledger for those who look later.
  EXPECT_EQ(restarted["discarded"], Json::array({"preamp"}));
  const std::vector<Json> actions = ledger_since(program.settings_dir(), 0);
  EXPECT_NE(actions.back()["summary"].as_text().find("Discarded never-saved documents: preamp."), std::string::npos);
}

TEST(fusion_readiness, TellsASignedOutFusionFromABusyOne) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 400}}));
  Json reply = program.run("fusion_readiness");
  // A busy Fusion is running but not ready, and the version of its add-in is still told although
  // the add-in does not answer.
  EXPECT_TRUE(reply["running"].is_true());
  EXPECT_TRUE(reply["ready"].is_false()) << reply;
  EXPECT_TRUE(reply["addinVersion"].is_text());

  fusion.control("kill_fusion");
  fusion.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
  // The sign-in state shows only after Fusion has come up, so readiness is asked up to 100 times,
  // a second apart.
  for (int i = 0; i < 100 && !reply["needsSignin"].is_true(); ++i, sleep_secs(1))
    reply = program.run("fusion_readiness");
  EXPECT_TRUE(reply["needsSignin"].is_true()) << reply;
  EXPECT_EQ(program.run("fusion_start")["errorCode"], Json("needs_signin")) << "a restart would lose the sign-in";
}
